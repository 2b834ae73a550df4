/**
 * Returns the title for the user, or undefined for the server's English placeholder, for which the caller has a
 * translation. "Herons (fork #1)" becomes "Herons (2)", and the name of the subagent is removed from a task.
 */
export function sessionTitle(storedTitle = "") {
  const title = storedTitle.replace(/ \(@[^()]+ subagent\)$/, "")
  const [, name = title, fork] = /^(.*) \(fork #(\d+)\)$/s.exec(title) ?? []
  if (placeholder.test(name)) return undefined
  return (fork ? `${name} (${Number(fork) + 1})` : name).trim() || undefined
}

export const placeholderTitle = (session: { parentID?: string | undefined; time: { created: number } }) =>
  `${session.parentID ? "Child session" : "New session"} - ${new Date(session.time.created).toISOString()}`

const placeholder = /^(?:New|Child) session - \d{4}-\d\d-\d\dT[\d:.]+Z$/
