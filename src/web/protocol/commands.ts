// The shape of every input that a browser sends. Whatever is not listed here never reaches the page.
import { isRecord } from '../../base/json.ts';
import { MiB } from '../../base/sizes.ts';
import type { WebCommand } from '../records.ts';

export const COMMAND_BYTES_MAX = 1_100_000;

export const CLIENT_ID = /^[\w-]{1,80}$/;

/** The status that answers an input which cannot be saved: "Insufficient Storage". The user reads why in its words. */
export const UNSAVED = 507;

/** What the page hears of, as the event of that name. */
export const PAGE_EVENTS: readonly string[] = [
  'click',
  'dblclick',
  'contextmenu',
  'input',
  'change',
  'keydown',
  'keyup',
  'focusin',
  'focusout',
  'compositionstart',
  'compositionupdate',
  'compositionend',
  'pointerdown',
  'pointermove',
  'pointerup',
  'pointercancel',
  'mousedown',
  'mousemove',
  'mouseup',
  'dragstart',
  'dragover',
  'dragenter',
  'dragleave',
  'drop',
  'dragend',
  'paste',
  'copy',
  'cut',
  'scroll',
  'toggle',
];

const FIELDS = ['id', 'seq', 'epoch', 'node', 'event', 'data', 'context'];
const NUMBER_MAX = 10_000_000;
const CONTEXT_LENGTH_MAX = 256;

const TYPES: Record<string, 'number' | 'string' | 'boolean'> = {
  ...listed('number', 'editorVersion', 'button', 'buttons', 'detail', 'clientX', 'clientY', 'offsetX', 'offsetY'),
  ...listed('number', 'width', 'height', 'pointerId', 'selectionStart', 'selectionEnd', 'scrollTop', 'scrollLeft'),
  ...listed('number', 'selectedIndex'),
  ...listed('string', 'key', 'code', 'value', 'html', 'text', 'composition', 'pointerType', 'clipboardText'),
  ...listed('boolean', 'ctrlKey', 'metaKey', 'shiftKey', 'altKey', 'checked', 'isComposing', 'open'),
};

function listed<Type>(type: Type, ...names: string[]): Record<string, Type> {
  return Object.fromEntries(names.map((name) => [name, type]));
}

const bytesOf = (text: string) => new TextEncoder().encode(text).length;

const matches = (value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value);

const CHECKS = {
  number: (value: unknown) => typeof value === 'number' && Math.abs(value) <= NUMBER_MAX,
  string: (value: unknown) => typeof value === 'string' && (value.length * 3 <= MiB || bytesOf(value) <= MiB),
  boolean: (value: unknown) => typeof value === 'boolean',
};

function checkField([name, value]: [string, unknown]): void {
  const type = Object.hasOwn(TYPES, name) ? TYPES[name] : undefined;
  if (!type) throw new Error('unknown data field');
  if (!CHECKS[type](value)) throw new Error(`invalid ${type}`);
}

/** Answers the command itself. Throws when it is anything else. */
export function validateCommand(record: unknown): WebCommand {
  const names = isRecord(record) ? Object.keys(record) : [];
  if (!isRecord(record) || names.length !== FIELDS.length || !names.every((name) => FIELDS.includes(name))) {
    throw new Error('invalid command shape');
  }
  const { id, seq, epoch, node, event, data, context } = record;
  const isRight =
    matches(id, /^[A-Za-z\d-]{16,80}$/) &&
    Number.isSafeInteger(seq) &&
    (seq as number) >= 1 &&
    matches(epoch, /^[\w-]{1,80}$/) &&
    matches(node, /^n\d+$/) &&
    PAGE_EVENTS.includes(event as string) &&
    isRecord(data);
  if (!isRight) throw new Error('invalid command');
  Object.entries(data as object).forEach(checkField);
  if (typeof context !== 'string' || context.length > CONTEXT_LENGTH_MAX) throw new Error('invalid context');
  if (bytesOf(JSON.stringify(record)) > COMMAND_BYTES_MAX) throw new Error('command too large');
  return record as unknown as WebCommand;
}

/**
 * Answers the operation itself: an upload, or an answer to something that the server asks. That is a command whose data
 * may have any fields.
 */
export function validateOperation(record: unknown): WebCommand {
  const { event, node, data } = (isRecord(record) ? record : {}) as Partial<WebCommand>;
  if ((event !== 'native' && event !== 'upload') || node !== 'n0' || !isRecord(data)) {
    throw new Error('invalid operation');
  }
  validateCommand({ ...(record as object), event: 'click', data: { text: JSON.stringify(data) } });
  return record as WebCommand;
}
