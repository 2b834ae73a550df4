/** The title to show. Nothing while it is the server's English placeholder: the caller has a translated one. */
export const sessionTitle = (title: string | undefined) =>
  title === undefined || placeholder.test(title) ? undefined : title.trim() || undefined

export const placeholderTitle = (session: { parentID?: string | undefined; time: { created: number } }) =>
  `${session.parentID ? "Child session" : "New session"} - ${new Date(session.time.created).toISOString()}`

const placeholder = /^(?:New|Child) session - \d{4}-\d\d-\d\dT[\d:.]+Z$/
