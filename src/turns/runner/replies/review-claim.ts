/*
 * Tests a reply's text against one pattern of review claims and gives back a plain yes or no.
 */
import { phrase, WORD_START } from '../../../base/prose.ts';

const REVIEWER = '(?:chat)?gpt|codex';
/**
 * The 🤝 alternative stands outside the group, so it needs no word start before it.
 */
const CLAIMS = phrase(
  `${WORD_START}(?:${[
    'codex(?:\\s+|-)?review',
    '(?:second|independent)\\s+reviewer',
    `reviewed\\s+by\\s+(?:${REVIEWER})`,
    `(?:${REVIEWER})\\s+(?:review|approved|checked|verified|sign-?off)`,
    'a\\s+reviewer\\s+(?:checked|approved|reviewed|verified)',
    'reviewed\\s+(?:the\\s+)?(?:changes|diff|plan|code|build)',
  ].join('|')})|🤝\\s*Reviews`,
);

/** The reply says that another model has reviewed the work. */
export const claimsReview = (text: string) => CLAIMS.test(text);
