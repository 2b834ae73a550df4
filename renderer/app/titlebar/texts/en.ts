const texts = {
  "app.name.desktop": "Quorvel",
  "sidebar.menu.toggle": "Show or hide the menu",
  "command.sidebar.toggle": "Show or hide the sidebar"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
