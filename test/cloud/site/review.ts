/**
 * Gives the root a list of projects and `/project/abc` a page headed `abc`; other paths give
 * undefined.
 */
export function reviewPage({ pathname }: URL) {
  if (pathname === "/") return `<header>审稿</header><main><h1>全部项目</h1></main>`
  const [, project] = /^\/project\/([\w-]+)\/?$/.exec(pathname) ?? []
  return project && `<header>审稿</header><main><h1>${project}</h1><a href="/">全部项目</a></main>`
}
