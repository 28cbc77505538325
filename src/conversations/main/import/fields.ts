// Another tool's data may hold anything in any field.
import { type Fields, parseJson, recordOf, textOf } from '../../../base/json.ts';

/** No fields for anything but the JSON text of an object. */
export const parseFields = (json: unknown): Fields => recordOf(parseJson(textOf(json)));
