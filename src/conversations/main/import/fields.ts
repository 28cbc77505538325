// Another tool's data may hold anything in any field.
import { type Fields, parseJson, recordOf, textOf } from '../../../base/json.ts';

/** Reads the fields of an object from its JSON text. Anything else has none. */
export const parseFields = (json: unknown): Fields => recordOf(parseJson(textOf(json)));
