/** The base itself, or with the first free of "-2", "-3" … at its end; from then on it is taken. */
export function makeUniqueId(base: string, taken: Set<string>): string {
  let id = base;
  for (let count = 2; taken.has(id); count++) id = `${base}-${count}`;
  taken.add(id);
  return id;
}
