/** Calls `prepare` for each tab until one returns false. Rereads the list each time, because tabs may open or close. */
export async function prepareEachTab<Tab extends { id: string }>(
  tabs: () => readonly Tab[],
  prepare: (tab: Tab) => false | Promise<boolean>
) {
  const prepared = new Set<string>()
  const next = () => tabs().find(({ id }) => !prepared.has(id))
  for (let tab = next(); tab; tab = next()) {
    if (!(await prepare(tab))) return false
    prepared.add(tab.id)
  }
  return true
}
