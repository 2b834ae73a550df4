/** Shows an error before the language and the components are loaded, and therefore in two languages. */
export function showStartFailure(root: HTMLElement, error: unknown) {
  console.error("The page could not start", error)
  const page = Object.assign(document.createElement("div"), { role: "alert", className: "start-failure" })
  const lines = ["页面无法启动。The page could not start.", String(error)]
  const retry = Object.assign(document.createElement("a"), { href: "", textContent: "重新加载 Reload" })
  retry.addEventListener("click", (event) => (event.preventDefault(), location.reload()))
  page.append(...lines.map((textContent) => Object.assign(document.createElement("p"), { textContent })), retry)
  root.replaceChildren(page)
}
