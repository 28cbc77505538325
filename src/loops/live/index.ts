/*
 * Keeps the one array of loops that the page works on and ties each change of it to a save, a
 * repaint and the passes it affects. LOOPS is shared by reference with the files and the
 * newcomers, so it is changed in place and never replaced. Deleting moves a loop's memory aside,
 * and the function it returns brings back both the loop and the memory.
 */
import type { LoopList, LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop, LoopMemory } from '../records.ts';
import { applyPendingLoopEdit, changeSettings } from './edits.ts';
import { createFiles } from './files.ts';
import { newLoopId } from './merge.ts';
import { createNewcomers } from './newcomers.ts';
import { soundSettings, storedOf } from './sound.ts';

const NO_WORKSPACE = 'Su espacio de trabajo ya no existe: el bucle no se ejecuta.';

export function createList(ports: LoopPorts, parts: LoopParts): LoopList {
  const { clock, repaint, toast } = ports;
  const LOOPS: Loop[] = [];
  const newcomers = createNewcomers(LOOPS, ports, parts);
  const files = createFiles(LOOPS, ports, parts, newcomers);
  // The two need each other: createFiles() takes the newcomers, so they get the files afterwards,
  // before anything is loaded.
  newcomers.join(files);

  function changed(): void {
    void files.save();
    repaint();
  }

  /** What deleted loops have kept, by their ids. A pass that is ending may still add to it. */
  const left = new Map<string, LoopMemory>();

  function takeMemory(id: string): void {
    left.set(id, { ...left.get(id), ...parts.memories.of(id) });
    parts.memories.change(id, { findings: undefined, pass: undefined });
  }

  // Takes once more first, so that what an ending pass wrote since the last tick is merged in and
  // not overwritten.
  function giveBackMemory(id: string): void {
    takeMemory(id);
    parts.memories.change(id, left.get(id) ?? {});
    left.delete(id);
  }

  const isAlive = (loop: Loop) => loop.enabled && !loop._killed && LOOPS.includes(loop);

  return {
    LOOPS,
    load: files.load,
    keepUp() {
      files.keepUp();
      // takeMemory() sets a key that is already there, which adds no new round to this iteration.
      for (const id of left.keys()) takeMemory(id);
      for (const loop of LOOPS) if (loop._running && !files.hasWorkspace(loop)) parts.passes.abortLoopReqs(loop);
    },
    flush: files.flush,
    saveLoops: files.save,
    createLoop(wish) {
      const now = clock.now();
      const loop: Loop = {
        id: newLoopId(clock),
        ...soundSettings(wish),
        folder: wish.folder || null,
        enabled: true,
        createdAt: now,
        lastRunAt: now,
        lastResult: '',
        lastError: '',
      };
      LOOPS.push(loop);
      newcomers.made(loop);
      changed();
      return loop;
    },
    isAlive,
    hasWorkspace: files.hasWorkspace,
    mustWait: newcomers.mustWait,
    mayBegin(loop, byUser) {
      // Comes before the check below, so that a start by the user counts as the decision
      // mustWait() asks about.
      if (byUser) newcomers.decide(loop, true);
      if (!isAlive(loop) || newcomers.mustWait(loop)) return false;
      const mayRun = files.hasWorkspace(loop);
      if (byUser && !mayRun) toast(NO_WORKSPACE);
      return mayRun;
    },
    switchLoop(loop, isOn, byUser = true) {
      if (byUser || !newcomers.mustWait(loop)) newcomers.decide(loop, isOn);
      else ports.newcomers.lookAgain([loop.folder]);
      loop.enabled = isOn;
      // The interval is counted from here. With the old time, a loop that was off for long would
      // be due at once.
      if (isOn) loop.lastRunAt = clock.now();
      else {
        loop._paused = false;
        parts.passes.abortLoopReqs(loop);
      }
      // No repaint: it would cut short the motion of the switch that the user has just moved.
      void files.save();
    },
    editLoop(loop, edit) {
      if (Object.keys(edit).length === 0) {
        repaint();
        return 'done';
      }
      const mustWait = newcomers.mustWait(loop);
      changeSettings(loop, edit);
      if (!mustWait) newcomers.decide(loop, true);
      changed();
      return loop._running ? 'waits' : 'done';
    },
    applyPendingLoopEdit,
    deleteLoops(gone) {
      // Places are noted in rising order, and restoring relies on it. With a and c gone from a, b,
      // c they are 0 and 2: a goes in before b, then c lands at 2.
      const places = LOOPS.flatMap((loop, at) => {
        if (!gone.includes(loop)) return [];
        // A deep copy, so that nothing the ending pass still writes to the loop gets into what is
        // restored.
        const kept = structuredClone(storedOf(loop));
        // Its pass ends here, so nothing is left to wait for.
        applyPendingLoopEdit(kept);
        delete kept._pendingEdit;
        return { at, kept };
      });
      for (const loop of gone) {
        loop._killed = true;
        parts.passes.abortLoopReqs(loop);
        takeMemory(loop.id);
      }
      LOOPS.splice(0, LOOPS.length, ...LOOPS.filter((loop) => !gone.includes(loop)));
      changed();
      return () => {
        // Emptied, so that a second call restores nothing twice.
        for (const { at, kept } of places.splice(0)) {
          giveBackMemory(kept.id);
          LOOPS.splice(at, 0, { ...kept, folder: files.placeOf(kept.folder) });
        }
        changed();
      };
    },
  };
}
