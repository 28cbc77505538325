import type { Answer } from '../../../base/answer.ts';
import type { Fields } from '../../../base/json.ts';

/** What the web server gets for a file operation. */
export type FilesAnswer = Answer<Fields>;
