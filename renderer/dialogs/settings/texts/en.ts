const texts = {
  "settings.title": "Settings",
  "settings.saveFailed": "The setting could not be saved",
  "settings.group.desktop": "App",
  "settings.group.server": "Services",
  "settings.tab.general": "General",
  "settings.tab.shortcuts": "Shortcuts",
  "settings.tab.about": "About",
  "settings.tab.providers": "Providers",
  "settings.tab.models": "Models",
  "settings.tab.servers": "Servers",
  "settings.server.pick": "Server that the settings apply to: {{server}}",
  "settings.server.restarts": "A change stops answers that are under way and closes open terminals.",
  "settings.server.working": "The assistant is working. A change here stops the answers that are under way."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
