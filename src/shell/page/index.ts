export { isEditable } from './guard.ts';
export { beforeLeaving } from './leaving.ts';
export { onMac } from './platform.ts';
export { connect } from './transport.ts';
