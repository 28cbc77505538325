export { beforeLeaving } from './leaving.ts';
export { connect } from './transport.ts';
