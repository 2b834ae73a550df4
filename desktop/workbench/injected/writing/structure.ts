// The parts of a writing page that the desktop's layout goes by.

/** The lists of files. That of the LaTeX page has no name of its own, and is given one. */
export const SIDEBARS = ".lambrek-workspace__sources, .lambrek-landing-sidebar, .qv-latex-sidebar"
export const LATEX_SIDEBAR = ".lambrek-workspace > div > aside"
export const TOOLBARS = ".lambrek-editor-toolbar, .lambrek-deck-toolbar"
export const EDITORS = '.ProseMirror, .cm-content, [contenteditable="true"]'

/** The product's buttons that fold its list of files away, and the one that unfolds it. */
export const COLLAPSE_BUTTONS =
  '.lambrek-sources__toggle, .lambrek-tree__collapse-toggle, .lambrek-landing-sidebar-toggle, button[aria-label="收起侧边栏"]'
export const EXPAND_BUTTON = 'button[aria-label="展开侧边栏"]'

/** The page is laid out anew when one of these comes or goes. */
export const STRUCTURE = [
  ".qv-control",
  SIDEBARS,
  LATEX_SIDEBAR,
  ".lambrek-workspace > div > main",
  TOOLBARS,
  ".lambrek-workspace, .lambrek-workspace__editor, .lambrek-tabs, .ant-tabs-nav-wrap",
  ".lambrek-landing-sidebar__header-actions",
  'span[role="status"][aria-live="polite"], [role="separator"]',
  COLLAPSE_BUTTONS,
  EXPAND_BUTTON
].join()
