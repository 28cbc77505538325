// When two directives are the same action.

import { decodeBase64Text } from '../base/base64.ts';
import { isRecord, parseJson } from '../base/json.ts';

/** What is still to be written: punctuation as it stands, or a value. */
type Unwritten = string | { value: unknown };

function piecesOf(value: unknown): Unwritten[] {
  if (Array.isArray(value)) return ['[', ...value.flatMap((item, at) => [at > 0 ? ',' : '', { value: item }]), ']'];
  if (!isRecord(value)) return [JSON.stringify(value) ?? 'null'];
  const fields = Object.keys(value)
    .sort()
    .flatMap((key, at) => [`${at > 0 ? ',' : ''}${JSON.stringify(key)}:`, { value: value[key] }]);
  return ['{', ...fields, '}'];
}

/** JSON with sorted keys. Without recursion: an identity must not depend on how much stack its caller had left. */
export function _stableJson(value: unknown): string {
  let json = '';
  const stack: Unwritten[] = [{ value }];
  for (let next = stack.pop(); next !== undefined; next = stack.pop()) {
    if (typeof next === 'string') json += next;
    else for (const piece of piecesOf(next.value).reverse()) stack.push(piece);
  }
  return json;
}

/** It holds the payload in the clear, a credential perhaps: never store or log it, only its hash. */
export function _dirSig(name: string, payload = ''): string {
  const kind = name.toLowerCase();
  if (kind === 'open_panels') return `${kind}|${Number.parseInt(payload, 10) || 0}`;
  if (kind === 'close_panel') return kind;
  const value = parseJson(decodeBase64Text(payload));
  return value === undefined ? `${name}|raw:${payload.replace(/\s+/g, '')}` : `${name}|${_stableJson(value)}`;
}
