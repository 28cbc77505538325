/*
 * Loads and saves the workspace layout, a set of text keys of which a save may send just a part. A
 * load settles two copies that disagree by uniting them at once, after the loser's photo is kept.
 * A save reads the files every time, runs a load first when they are not in order, and refuses if
 * that did not settle them. Only then is the request compared with the stored document, completed
 * from its keys and handed to `accept`.
 */
import { randomUUID } from 'node:crypto';
import { docIdOf, docsDistintos } from '../../../base/identity.ts';
import { parseJson } from '../../../base/json.ts';
import { isGeneration } from '../../../base/main/two-copy-envelope.ts';
import type { LayoutDocument, LayoutKeys } from '../../../workspaces/records.ts';
import type { LayoutLoadAnswer, LayoutSaveAnswer, LayoutSaveRequest } from '../../../workspaces/stored.ts';
import { layoutPhoto, validaUi } from '../../layout.ts';
import { fusionaDisposicion, recoverLayout } from '../../layout-merge.ts';
import { UI_KEYS } from '../../limits.ts';
import { type Kept, type Read, readNow, repair, type Stored, sameContent, statedBase, take, write } from './kept.ts';
import { DIVERGENT_COPY, keepPhoto, type LoadRules, load, reasonOf, setAside, UNREADABLE_COPY } from './load.ts';
import { accept, conflict, foreign, hasOtherBytes, missedForeignWrite, untilUndisturbed } from './swap.ts';

type Layout = LayoutDocument;

/** Each known key from the first source that has it as a text. */
function keysFrom(...sources: (Partial<LayoutKeys> | undefined)[]): Partial<LayoutKeys> {
  return Object.fromEntries(
    UI_KEYS.flatMap((key) => {
      // A sent text wins even when it is ''. A value that is not a text counts as left out, so the
      // next source is asked.
      const text = sources.map((source) => source?.[key]).find((one) => typeof one === 'string');
      return text === undefined ? [] : [[key, text]];
    }),
  );
}

function isEmptyList(text: string | undefined): boolean {
  const list = parseJson(text);
  // Of the texts that do not parse, only '' counts as an empty list. Broken JSON goes on to
  // `validaUi`, while '0', 'null' and '""' parse to falsy values and do count.
  if (list === undefined) return text === '';
  return Array.isArray(list) ? list.length === 0 : !list;
}

export function createLayoutSide(kept: Kept<Layout>) {
  /**
   * Brings two copies into line. A loser is united with the winner at once; where they disagree, its photo keeps its
   * side for two days.
   */
  function realign(read: Read<Layout>, taken: Stored<Layout>): ReturnType<LoadRules<Layout>['realign']> {
    // Only a corrupt copy needs a slot here. What a loser holds is kept by its photo and the union
    // below.
    if (!setAside(kept, read, read.corrupta)) return 'no-slot';
    const [winner, loser] = [read.value, read.perdedora?.value];
    if (winner && loser) {
      // Going on without a photo leaves both copies as they are, so a later load can try again.
      if (!keepPhoto(kept, () => layoutPhoto(loser, winner))) return 'go-on';
      const value = fusionaDisposicion(winner, [loser], undefined, true);
      if (value) {
        const written = write(kept, read, { gen: read.gen + 1, value, base: kept.base ?? statedBase(read) });
        if (!written.ok) return 'go-on';
        kept.fusionGen = written.gen;
        return 'read-again';
      }
    }
    // Reached when one side has no value or the union gives none. The winner's value then goes to
    // both copies.
    repair(kept, read, taken);
    return 'go-on';
  }

  const rules: LoadRules<Layout> = {
    recover: recoverLayout,
    sinTope: false,
    photoOf: (copy, { live }, merged) => layoutPhoto(copy, merged ?? live.value ?? copy),
    realign,
  };

  function loadUi(): LayoutLoadAnswer {
    const outcome = load(kept, rules);
    if (!outcome.ok) return outcome.value ? { ...outcome, docId: outcome.value.docId ?? null } : outcome;
    const { gen, value, hash } = outcome.taken;
    return value ? { ok: true, gen, value, docId: value.docId ?? null, hash } : { ok: true, gen, value, docId: null };
  }

  function swap(stored: Stored<Layout>, request: LayoutSaveRequest): LayoutSaveAnswer {
    const { gen, value } = stored;
    if (missedForeignWrite(kept, stored, request) || docsDistintos(request, value)) return foreign(stored);
    if (value && hasOtherBytes(kept, stored, request)) return foreign(stored);
    // Unlike for the board, a save without a base generation is let through. Base 5 against a
    // stored 6 is a conflict.
    if (isGeneration(request.baseGen) && request.baseGen !== gen) return conflict(stored);

    // Null switches off both uses of `before`: no stored key fills a gap, and the list may be
    // emptied.
    const before = request.intent === 'reset' ? null : value;
    const keys = keysFrom(request.keys, before?.keys);
    // Refuses only the step from a filled list to an empty one. A list that was already empty may
    // be saved again.
    if (before && isEmptyList(keys.workspaces) && !isEmptyList(before.keys.workspaces)) {
      return { ok: false, rejected: 'empty', kept: ['workspaces'], gen, value: before };
    }
    const next = { keys, docId: docIdOf(value) ?? randomUUID() };
    // It would read back as corrupt, in both copies.
    if (!validaUi(next)) return { ok: false, rejected: 'invalid', error: 'invalid' };
    return accept(kept, stored, next, { minGen: request.minGen });
  }

  function saveOnDisk(request: LayoutSaveRequest): LayoutSaveAnswer {
    // Must be noted first, since both `loadUi` and `take` replace `kept.last`.
    const uiVisto = kept.last;
    let read = kept.cargado && readNow(kept);
    if (!read?.ok || read.incierto || read.perdedora || read.corrupta) {
      loadUi();
      // The load may have repaired or united the copies, so the earlier read no longer describes
      // the files.
      read = readNow(kept);
    }
    if (!read.ok) return { ok: false, readOnly: true, why: reasonOf(read) };
    if (read.incierto) return { ok: false, readOnly: true, why: UNREADABLE_COPY };
    if (read.perdedora || read.corrupta) return { ok: false, readOnly: true, why: DIVERGENT_COPY };

    const stored = take(kept, read);
    // Generation 5 seen before and 6 now means that the layout changed underneath the page. Equal
    // generations still need equal content, and without a stored value there is nothing to hand
    // back as foreign.
    const replaced = uiVisto && stored.value && (uiVisto.gen !== stored.gen || !sameContent(uiVisto, stored));
    return replaced ? foreign(stored) : swap(stored, request);
  }

  return { loadUi, saveUi: (request?: LayoutSaveRequest) => untilUndisturbed(() => saveOnDisk(request ?? {})) };
}
