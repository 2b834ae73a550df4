const texts = {
  "settings.shortcuts.search.placeholder": "Search commands or keys",
  "settings.shortcuts.search.empty": "No shortcut matches",
  "settings.shortcuts.pressKeys": "Press keys…",
  "settings.shortcuts.hint": "Esc cancels, Backspace clears",
  "settings.shortcuts.unassigned": "Not set",
  "settings.shortcuts.conflict.title": "This shortcut is taken",
  "settings.shortcuts.conflict.description": "{{keybind}} belongs to “{{titles}}”.",
  "settings.shortcuts.reset.button": "Restore defaults",
  "settings.shortcuts.reset.toast.title": "Shortcuts restored",
  "settings.shortcuts.reset.toast.description": "Your own shortcuts were removed.",
  "settings.shortcuts.group.general": "General",
  "settings.shortcuts.group.session": "Conversation",
  "settings.shortcuts.group.navigation": "Files",
  "settings.shortcuts.group.modelAndAgent": "Model and assistant",
  "settings.shortcuts.group.prompt": "Message box",
  "settings.shortcuts.group.terminal": "Terminal"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
