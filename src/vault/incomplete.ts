// Each pattern takes time in proportion to the value, which may be a whole key file: so the first one starts at the
// sign and looks back, and the last one asks for a single character on each side of the dot.
const LOGIN_FIELD = /[:=](?<=(?:user|usuario|login|email|pass|contrase|clave)[\p{L}\p{M}]*\s*[:=])/iu;

const ADDRESSES = [
  /https?:\/\/|ssh\s|ftp:/i,
  /@[a-z\d.-]+\.[a-z]{2}/i,
  /(?:host|servidor|server|address|direcci[oó]n|url|dominio|(?<![a-z])ip)\s*[:=]/i,
  /[a-z\d-]\.[a-z\d-]/i,
];

/** Whether a value is a login that does not say where it is used. */
export function isIncomplete(value: string): boolean {
  return LOGIN_FIELD.test(value) && !ADDRESSES.some((address) => address.test(value));
}
