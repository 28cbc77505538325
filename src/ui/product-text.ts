import { APP_NAME } from '../base/product.ts';

// In a directive (`@@ZUV:`), a path or an identifier the short word is syntax and must stay.
const SHORT_NAME = /(?<!@@|[/\\])\bZUV\b(?![/\\])/g;

/** Puts the product's display name in place of its short upper-case word. */
export function canonicalProductText(text?: unknown): string {
  return String(text ?? '').replace(SHORT_NAME, APP_NAME);
}
