/*
 * Acts for the crash matrix on the board store, which is opened on `.zuv` under the world's root.
 * Each answers with the store's own verdict, and the place of `arm()` decides which file
 * operations can be made to fail: what comes before it is preparation.
 */
import { join } from 'node:path';
import { crearAlmacenKanban } from '../../src/board/main/store/index.ts';
import { board, layout } from '../board-store.ts';
import type { CrashAct } from '../crash.ts';

function open({ services, world }: Parameters<CrashAct>[0]) {
  return crearAlmacenKanban({ ...services, dir: join(world.root, '.zuv'), now: Date.now });
}

export const saveBoard: CrashAct = (context, arm) => {
  const store = open(context);
  // The save has to name the `gen` just loaded, and this load stays uncounted because it precedes
  // `arm()`.
  const { gen } = store.load();
  arm();
  return store.save({ baseGen: gen, value: JSON.stringify(board(['old', 'new'])) }).ok;
};

export const saveLayout: CrashAct = (context, arm) => {
  const store = open(context);
  const { gen } = store.loadUi();
  arm();
  return store.saveUi({ baseGen: gen, keys: layout(['old', 'new']).keys }).ok;
};

export const savePhoto: CrashAct = (context, arm) => {
  arm();
  // The store opens after `arm()`, so whatever it touches while opening counts too.
  return open(context).guardaRecuerdo({ json: JSON.stringify(board(['new'])) }).ok;
};

export const loadBoard: CrashAct = (context, arm) => {
  arm();
  return open(context).load().ok;
};

export const loadLayout: CrashAct = (context, arm) => {
  arm();
  return open(context).loadUi().ok;
};

export const purgePhotos: CrashAct = (context, arm) => {
  const store = open(context);
  store.load();
  arm();
  return store.purgaRecuerdo(['purged']);
};

export const rebase: CrashAct = (context, arm) => {
  arm();
  return open(context).rebasa('/old', '/new').ok;
};
