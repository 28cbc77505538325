// The user's rules at the top of the prompts. New ones are made by asking an agent.
import { APP_NAME } from '../../../base/product.ts';
import { _trimWords } from '../../../base/prose.ts';
import { pushUndo } from '../../../conversations/page/index.ts';
import { showSentence, showToast, t } from '../../../ui/page/index.ts';
import { storeRules } from '../../list.ts';
import type { Rule } from '../../records.ts';
import { NONNEG, onRulesSaved, outside, saveNonNeg } from '../list.ts';
import { type Card, paintCards } from './cards.ts';
import { hasDraft } from './drafts.ts';
import { openEditor } from './editor.ts';

const GLYPH = '⛔';
const NO_TITLE = 'Rule';
const [ON, OFF] = ['Enabled', 'Disabled'];
const DRAFT = 'borrador';
const RESTORED = 'Regla recuperada';
const NOT_STORED = `No queda sitio para guardar tus reglas: este cambio vale hasta que cierres ${APP_NAME}.`;

const DESC_WORDS = 12;

/**
 * Drafts are found again by this key, so it holds only as long as the rule keeps its id.
 */
const draftId = ({ id }: Rule) => `rule:${id}`;

function remove(rule: Rule): void {
  const at = NONNEG.indexOf(rule);
  // The rule may have gone since its menu was opened; -1 would make `splice` take the last rule
  // instead.
  if (at < 0) return;
  NONNEG.splice(at, 1);
  saveNonNeg();
  pushUndo('delete rule', () => {
    // Puts the same object back at its old place, or at the end if the list has become shorter
    // than that.
    NONNEG.splice(at, 0, rule);
    if (saveNonNeg()) showToast(RESTORED);
  });
}

/** Changes only what the user has changed: an agent may have changed the rest meanwhile, or deleted the rule. */
function edit(rule: Rule, now: string[], before: string[]): boolean {
  // An untouched field becomes an empty string, which `Object.assign` then passes over. If only
  // the title went from "A" to "B", this gives "B" and two empty strings, and just `title` is
  // written.
  const [title, desc, text] = now.map((value, at) => (value === before[at] ? '' : value.trim()));
  Object.assign(rule, title && { title }, desc && { desc }, text && { text });
  // A rule deleted while its editor was open comes back at the end of the list.
  if (!NONNEG.includes(rule)) NONNEG.push(rule);
  saveNonNeg();
  // True even when storing failed: the change holds in memory, and the callback set in
  // `renderNonNeg` tells the user.
  return true;
}

function openNonNegModal(rule: Rule): void {
  openEditor({
    id: draftId(rule),
    heading: t('nnmHead'),
    fields: [
      { label: t('nnmTitlePh'), text: rule.title },
      { label: t('nnmDescPh'), text: rule.desc },
      { label: t('nnmTextPh'), text: rule.text, isLong: true },
    ],
    note: t('nnmNote'),
    button: t('save'),
    save: (now, before) => edit(rule, now, before),
    // The rules of a new user get other ids at each start, until they are stored.
    onDraft: () => storeRules(outside.storage, NONNEG),
    onClose: renderNonNeg,
  });
}

/**
 * The rule object itself is the key, so rules must be changed in place: a copy would get a new
 * element and lose the focus.
 */
function cardOf(rule: Rule): Card {
  const { title, desc, text, enabled } = rule;
  return {
    key: rule,
    glyph: GLYPH,
    title: title || NO_TITLE,
    badges: hasDraft(draftId(rule)) ? [DRAFT] : [],
    desc: _trimWords(desc || text, DESC_WORDS),
    hint: t('nnCardHint'),
    open: () => openNonNegModal(rule),
    toggle: {
      isOn: enabled,
      label: enabled ? ON : OFF,
      // Needs no repaint of its own, since `saveNonNeg` calls back into `renderNonNeg`.
      flip() {
        rule.enabled = !rule.enabled;
        saveNonNeg();
      },
    },
    menu: () => [{ label: t('nnDelete'), danger: true, fn: () => remove(rule) }],
  };
}

/**
 * Sets the callback at each repaint. The new one replaces the old, so they do not pile up; without
 * the list element none is set.
 */
export function renderNonNeg(): void {
  const list = document.getElementById('nonNegList');
  if (!list) return;
  onRulesSaved((isStored) => {
    renderNonNeg();
    if (!isStored) showSentence(NOT_STORED);
  });
  paintCards(list, NONNEG.map(cardOf), t('nnEmpty'));
}
