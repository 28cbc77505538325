import { attemptAsync } from '../../base/answer.ts';
import { timedId } from '../../base/ids.ts';
import type { LoopList, LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop, StoredLoop } from '../records.ts';
import { DEFAULT_INTERVAL } from '../times.ts';
import { loopTypeOf } from '../types.ts';

const storedOf = ({ _running, _paused, _killed, reqId, ...loop }: Loop): StoredLoop => loop;

export function createList({ api, clock, folders, repaint }: LoopPorts, parts: LoopParts): LoopList {
  const LOOPS: Loop[] = [];
  let isLoaded = false;

  const list: LoopList = {
    LOOPS,
    async load() {
      const loaded = await attemptAsync(() => api.loopsLoad(folders()));
      if (!loaded) return;
      LOOPS.unshift(...loaded);
      isLoaded = true;
      repaint();
    },
    saveLoops: async () =>
      isLoaded ? api.loopsSave({ loops: LOOPS.map(storedOf), folders: folders() }) : { ok: false, error: '' },
    createLoop(wish) {
      const loop: Loop = {
        id: timedId(clock, 'lp', 4),
        name: wish.name || 'Loop',
        task: wish.task ?? '',
        gate: wish.gate ?? '',
        stopWhen: wish.stopWhen ?? '',
        mode: wish.mode === 'inf' ? 'inf' : 'every',
        type: loopTypeOf(wish.type).id,
        skills: wish.skills ?? [],
        ctxConv: wish.ctxConv ?? '',
        model: wish.model ?? '',
        intervalMin: Math.max(1, wish.intervalMin || DEFAULT_INTERVAL),
        folder: wish.folder ?? null,
        enabled: true,
        createdAt: clock.now(),
        lastRunAt: clock.now(),
        lastResult: '',
        lastError: '',
      };
      LOOPS.push(loop);
      void list.saveLoops();
      repaint();
      return loop;
    },
    isAlive: (loop) => loop.enabled && !loop._killed && LOOPS.includes(loop),
    switchLoop(loop, isOn) {
      loop.enabled = isOn;
      if (isOn) loop.lastRunAt = clock.now();
      else parts.passes.abortLoopReqs(loop);
      void list.saveLoops();
    },
    editLoop(loop, edit) {
      Object.assign(loop, edit);
      void list.saveLoops();
      return 'done';
    },
    applyPendingLoopEdit() {},
    deleteLoops(gone) {
      for (const loop of gone) {
        loop._killed = true;
        parts.passes.abortLoopReqs(loop);
        LOOPS.splice(LOOPS.indexOf(loop), 1);
      }
      void list.saveLoops();
      repaint();
      return () => {};
    },
  };
  return list;
}
