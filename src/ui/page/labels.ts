/*
 * Writes the page's fixed words from one table of element ids. Each row gives a text, as a key for
 * `t` or as a function called at the time of writing, and the property that receives it. Running
 * it again overwrites what the last run wrote, except in a question that is open.
 */
import { LANG, type TextKey, t } from '../strings.ts';

type Place = 'textContent' | 'placeholder' | 'title';

/**
 * An element may have several rows, one for each property, as `kbBoardName` has for its
 * placeholder and its title.
 */
const LABELS: [id: string, text: TextKey | (() => string), place?: Place][] = [
  ['tagline', 'tagline'],

  ['confirmText', 'confirmText'],
  ['confirmYes', 'yes'],
  ['confirmYes20', 'yes20'],
  ['confirmCancel', 'cancel'],

  ['setTitle', 'settings'],
  ['secAppFont', 'secAppFont'],
  ['lblUiFont', 'uiFont'],
  ['uiFontNone', 'noResults'],
  ['lblSize', 'size'],
  ['lblLeading', 'lineHeight'],
  ['lblText', 'textColor'],
  ['lblAccent', 'accent'],
  ['saveAppearance', 'saveLook'],
  ['lblProfiles', 'profiles'],
  ['profileName', 'profileName', 'placeholder'],
  ['saveProfile', 'savePreset'],
  ['delProfile', 'delete'],
  ['resetDefault', 'reset'],
  ['lblScNew', 'scNew'],
  ['lblScClose', 'scClose'],
  ['lblScDictate', 'scDictate'],
  ['scHint', 'scHint'],

  ['historyLabel', 'history'],
  ['historySearch', 'searchChats', 'placeholder'],
  ['deleteAll', 'deleteAllChats'],

  ['importTitle', 'importTitle'],
  ['importPrefix', 'importPrefixPh', 'placeholder'],
  ['importCancel', 'cancel'],
  ['importRun', 'importBtn'],

  ['runAskTitle', 'runAsk'],
  ['runDeny', 'deny'],
  ['runOnce', 'allowOnce'],
  ['runSession', 'allowSession'],

  ['wsLockLabel', 'locateFolder'],

  ['lblNonNeg', 'nonNeg'],
  ['lblNonNegSub', 'nonNegSub'],

  ['kbProjects', () => (LANG === 'es' ? 'Plantillas ▾' : 'Templates ▾')],
  ['kbBoardName', 'kbBoardPh', 'placeholder'],
  ['kbBoardName', 'kbBoardTitle', 'title'],
  ['kbBoards', 'kbSwitchBoard', 'title'],
];

/** Writes the static labels, placeholders and tooltips of the elements that the page holds. */
export function applyLabels(): void {
  for (const [id, text, place = 'textContent'] of LABELS) {
    // Not `$`, which would throw: a row whose element is absent is passed over.
    const element = document.getElementById(id);
    // A question that is already open keeps its words: the user would agree to something else than they read.
    if (!element || element.closest('#confirmClose:not(.hidden)')) continue;
    // `textContent` replaces all that the element holds, so such a row must not name one whose
    // children are needed.
    Object.assign(element, { [place]: typeof text === 'string' ? t(text) : text() });
  }
}
