export { isSubtaskOn, pushSubtaskConfig, runSubtask, subtaskModel } from './config.ts';
export { openSubtasksModal, startSubtasks } from './window.ts';
