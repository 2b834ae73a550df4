/**
 * Holds the English wording of the folder trust line and dialog, and adds its keys to the
 * application's `Texts` interface. The Chinese files derive their type from this object, so a
 * change of keys here affects them too. The dialog composes `trust.kind.` with the kind of a held
 * setting, so a search for a full key of that group finds no use. `{{folder}}` is the place for
 * the value that the dialog passes as `folder`.
 */
const texts = {
  "trust.runs": "This folder wants to run programs",
  "trust.asks": "This folder’s settings need your consent",
  "trust.view": "View",
  "trust.agree": "Trust",
  "trust.sending": "Activating…",
  "trust.failed": "Could not activate this folder’s settings",
  "trust.dialog.title": "What the settings of “{{folder}}” would do",
  "trust.dialog.description":
    "None of this happens until you trust the folder. You can talk, read and write without it. If the folder comes from somebody else, make sure that you know them. You are asked again when one of these programs changes, but not when other files that it uses do.",
  "trust.dialog.stopsWork": "Trusting it now stops answers that are under way and closes open terminals.",
  "trust.dialog.later": "Not now",
  "trust.dialog.agree": "Trust folder",
  "trust.kind.plugin": "Run plugins, which can do on this computer whatever you can",
  "trust.kind.tool": "Give the assistant tools that are programs of this folder",
  "trust.kind.package": "Download and install packages",
  "trust.kind.mcp": "Start or connect outside tools (MCP servers)",
  "trust.kind.lsp": "Run programs that check code (language servers)",
  "trust.kind.formatter": "Run programs that format the files that the assistant changes",
  "trust.kind.provider": "Change model services: conversations and keys may go to another address",
  "trust.kind.model": "Choose other models: your conversations then go to the services that run them",
  "trust.kind.request": "Ask more of the model service, such as using other people’s tools",
  "trust.kind.shell": "Have another program run the assistant’s commands",
  "trust.kind.share": "Publish conversations on the web",
  "trust.kind.permission": "Let the assistant do these things without asking you",
  "trust.kind.undo": "Keep no earlier states of your files, so that nothing the assistant changes can be taken back",
  "trust.kind.variable": "Read environment variables, which may hold keys",
  "trust.kind.file": "Read these files, whose content may be sent elsewhere",
  "trust.kind.command": "Run programs when you use a command of this folder",
  "trust.kind.address": "Bring the assistant content from these addresses",
  "trust.kind.git": "Run programs or fetch from the web whenever changes and versions are looked up or saved",
  "trust.kind.other": "Change how the assistant works"
} as const
export default texts

/**
 * Merges with the interface in that module for type checking only; at run time this adds nothing,
 * and the texts must still be loaded through the default export.
 */
declare module "#renderer/kit/language/texts.ts" {
  // Has to be an interface, since a type alias can't be merged. The body is empty because the keys
  // come from `typeof texts`, so they needn't be listed twice.
  interface Texts extends Readonly<typeof texts> {}
}
