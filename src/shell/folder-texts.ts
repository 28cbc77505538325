/** What the folder list says of itself, in the language of the question that it asks. */
const SPANISH = {
  path: 'Ruta de la carpeta',
  up: 'Carpeta superior',
  empty: 'No hay carpetas aquí dentro.',
  newFolder: 'Nueva carpeta',
  newName: 'Nombre de la nueva carpeta',
  newCaption: 'Carpeta nueva',
  make: 'Crear',
  makeAndUse: 'Crear y usar',
  cancel: 'Cancelar',
  tooMany: 'Hay más carpetas de las que caben aquí: escribe la ruta.',
  badName: 'Ese nombre no vale para una carpeta.',
  ENOENT: 'Esa carpeta no existe.',
  ENOTDIR: 'Eso no es una carpeta.',
  EACCES: 'No tienes permiso para usar esa carpeta.',
  EROFS: 'En ese disco no se puede escribir.',
  EEXIST: 'Ya existe algo con ese nombre.',
};

/**
 * The type is taken from the Spanish texts, so a sentence that is missing here, or a key that
 * exists only here, fails the type check. The wording itself is free, because the values widen to
 * string.
 */
const ENGLISH: typeof SPANISH = {
  path: 'Path of the folder',
  up: 'Parent folder',
  empty: 'There are no folders in here.',
  newFolder: 'New folder',
  newName: 'Name of the new folder',
  newCaption: 'New folder',
  make: 'Create',
  makeAndUse: 'Create and use',
  cancel: 'Cancel',
  tooMany: 'There are more folders than fit here: type the path.',
  badName: 'A folder cannot have that name.',
  ENOENT: 'That folder does not exist.',
  ENOTDIR: 'That is not a folder.',
  EACCES: 'You have no permission to use that folder.',
  EROFS: 'That disk cannot be written to.',
  EEXIST: 'Something has that name already.',
};

/**
 * The keys of this object are the language codes, and FolderLanguage follows them: a further entry
 * widens that type by itself.
 */
export const FOLDER_TEXTS = { es: SPANISH, en: ENGLISH };

/**
 * At present this is 'es' or 'en', so indexing FOLDER_TEXTS with it yields a full set of texts.
 */
export type FolderLanguage = keyof typeof FOLDER_TEXTS;
