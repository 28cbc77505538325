import type { Neighbours } from '../../conversations/page/index.ts';

export const addSteerBtn: Neighbours['turns']['addSteerBtn'] = () => {};
