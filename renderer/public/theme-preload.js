// Applies the chosen theme before the first paint. kit/theme/page-theme.ts stores the values that this reads.
{
  let theme = localStorage.getItem("kestrune-theme-id") || "mq-2"
  // The stored id is rewritten too, and the cached styles of both modes are removed with it, so
  // this branch runs once.
  if (theme === "mq-1") {
    theme = "mq-2"
    localStorage.setItem("kestrune-theme-id", theme)
    localStorage.removeItem("kestrune-theme-css-light")
    localStorage.removeItem("kestrune-theme-css-dark")
  }

  const scheme = localStorage.getItem("kestrune-color-scheme") || "system"
  // The system's preference matters only for "system"; any other value except "dark" means light.
  const isDark = scheme === "dark" || (scheme === "system" && matchMedia("(prefers-color-scheme: dark)").matches)
  const mode = isDark ? "dark" : "light"
  const background = isDark ? "#080808" : "#fafafa"
  const root = document.documentElement
  root.dataset.theme = theme
  root.dataset.colorScheme = mode
  root.style.backgroundColor = background
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", background)

  // For mq-2 the cache isn't read. Other themes get the styles stored for the current mode, and
  // without any, only the background and attributes above apply.
  const cached = theme !== "mq-2" && localStorage.getItem(`kestrune-theme-css-${mode}`)
  if (cached) {
    const style = document.createElement("style")
    style.id = "mq-theme-preload"
    style.textContent = `:root{color-scheme:${mode};--text-mix-blend-mode:${isDark ? "plus-lighter" : "multiply"};${cached}}`
    document.head.append(style)
  }
}
