/** How a turn fails whose own folder is not there. */
export const FOLDER_GONE = 'La carpeta de este agente se movió o se eliminó. Localízala para seguir trabajando.';
