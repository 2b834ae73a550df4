/**
 * The title to show. Nothing while it is the server's English placeholder: the caller has a translated one. What the
 * server calls "Herons (fork #1)" is "Herons (2)" in every language, and a task keeps to itself which subagent has it.
 */
export function sessionTitle(given = "") {
  const title = given.replace(/ \(@[^()]+ subagent\)$/, "")
  const [, name = title, fork] = /^(.*) \(fork #(\d+)\)$/s.exec(title) ?? []
  if (placeholder.test(name)) return undefined
  return (fork ? `${name} (${Number(fork) + 1})` : name).trim() || undefined
}

export const placeholderTitle = (session: { parentID?: string | undefined; time: { created: number } }) =>
  `${session.parentID ? "Child session" : "New session"} - ${new Date(session.time.created).toISOString()}`

const placeholder = /^(?:New|Child) session - \d{4}-\d\d-\d\dT[\d:.]+Z$/
