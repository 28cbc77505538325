import { attempt } from './answer.ts';

/** The UTF-8 text behind base64, which may hold blanks and lack its padding; undefined when it is neither. */
export function decodeBase64Text(base64: string): string | undefined {
  return attempt(() => {
    const binary = atob(base64.replace(/\s+/g, ''));
    const bytes = new Uint8Array(binary.length).map((_zero, at) => binary.charCodeAt(at));
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  });
}
