// What Node and Chromium both have. Only the pure compile target reads this file.

declare class TextEncoder {
  encode(text?: string): Uint8Array;
}

declare class TextDecoder {
  constructor(label?: string, options?: { fatal?: boolean });
  decode(bytes?: Uint8Array, options?: { stream?: boolean }): string;
}

declare class URL {
  constructor(address: string, base?: string);
  href: string;
  origin: string;
  protocol: string;
  hostname: string;
  pathname: string;
  username: string;
  password: string;
}

declare const crypto: {
  getRandomValues<T extends Uint8Array | Uint32Array>(array: T): T;
  randomUUID(): string;
};

declare function atob(base64: string): string;

declare function setTimeout(run: () => void, ms?: number): unknown;
declare function clearTimeout(timer: unknown): void;
declare function setInterval(run: () => void, ms?: number): unknown;
declare function clearInterval(timer: unknown): void;
declare const performance: { now(): number; timeOrigin: number };

declare function structuredClone<T>(value: T): T;
