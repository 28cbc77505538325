export { readProjectFile } from './project-file.ts';
export { instruccionesDelProyecto } from './project-instructions.ts';
