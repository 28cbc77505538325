/** The turn that an id belongs to: sub-turns add "_" and a suffix to its id. */
export function raizDe(reqId: string): string {
  const cut = reqId.indexOf('_');
  return cut > 0 ? reqId.slice(0, cut) : reqId;
}
