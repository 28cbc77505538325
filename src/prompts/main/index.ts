export { instruccionesDelProyecto } from './project-instructions.ts';
