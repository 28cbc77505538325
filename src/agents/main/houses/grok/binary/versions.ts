import { compara } from '../../../../../accounts/mejor-opus.ts';

const GROK_VERSION_RE = /^\d+\.\d+\.\d+(-[\w.]+)?$/;

/** The first word of the vendor's text; undefined when that is no version. */
export function publishedVersion(text: string): string | undefined {
  const [word = ''] = text.trim().split(/\s+/);
  return GROK_VERSION_RE.test(word) ? word : undefined;
}

/** The first version in the line, or nothing. */
export function versionDeLinea(line: string): string {
  return /\b\d+\.\d+\.\d+(-[\w.]+)?\b/.exec(line)?.[0] ?? '';
}

/** 1 when `a` is newer, -1 when it is older. What follows a hyphen does not count. */
export function comparaVersiones(a: string, b: string): number {
  const numbers = (version: string) => (version.split('-')[0] ?? '').split('.').map((part) => Number(part) || 0);
  return Math.sign(compara(numbers(a), numbers(b)));
}

/** The processor, as the vendor names it in a download; empty when there is none for it. */
export function archGrok(arch: string = process.arch): string {
  return { arm64: 'aarch64', x64: 'x86_64' }[arch] ?? '';
}
