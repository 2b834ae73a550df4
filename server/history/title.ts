// Titles that the server gives before anybody has thought of a better one.

export const defaultTitle = (now: number, isChild = false) =>
  `${isChild ? "Child session" : "New session"} - ${new Date(now).toISOString()}`

export const isDefaultTitle = (title: string) =>
  /^(New|Child) session - \d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(title)

/** "Herons", "Herons (fork #1)", "Herons (fork #2)". */
export const forkedTitle = (title: string) => {
  const [, name = title, number = "0"] = /^(.*) \(fork #(\d+)\)$/s.exec(title) ?? []
  return `${name} (fork #${Number(number) + 1})`
}
