const texts = {
  "command.category.terminal": "Terminal",
  "command.terminal.new": "New terminal",
  "command.terminal.toggle": "Show or hide the terminal",
  "command.terminal.next": "Next terminal",
  "command.terminal.previous": "Previous terminal",
  "terminal.title": "Terminal",
  "terminal.title.numbered": "Terminal {{number}}",
  "terminal.name": "Terminal name",
  "terminal.input": "Terminal input",
  "terminal.loading": "Opening the terminal…",
  "terminal.close": "Close terminal",
  "terminal.hide": "Hide the terminal",
  "terminal.startFailed": "The terminal could not be opened. {{reason}}",
  "terminal.renameFailed": "The terminal could not be renamed. {{reason}}",
  "terminal.textLost": "The terminal was not connected. What you just typed was not sent.",
  "terminal.reconnecting": "Reconnecting. Keys typed now are not sent.",
  "terminal.reconnecting.refused": "{{reason}} Reconnecting. Keys typed now are not sent.",
  "terminal.fileElsewhere": "This file is on “{{computer}}”, and can’t be opened here.",
  "terminal.gone": "This terminal has ended.",
  "terminal.connectTicket.csrfError": "The server does not let this page connect.",
  "terminal.connectTicket.statusError": "The server answered with status {{status}}."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
