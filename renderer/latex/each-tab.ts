/** Calls `ready` for each tab until one returns false. Rereads the list each time, because tabs may open or close. */
export async function readyEachTab<Tab extends { id: string }>(
  tabs: () => readonly Tab[],
  ready: (tab: Tab) => false | Promise<boolean>
) {
  const readied = new Set<string>()
  const next = () => tabs().find(({ id }) => !readied.has(id))
  for (let tab = next(); tab; tab = next()) {
    if (!(await ready(tab))) return false
    readied.add(tab.id)
  }
  return true
}
