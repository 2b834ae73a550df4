const texts = {
  "command.server.switch": "Switch server",
  "dialog.server.list.title": "Servers",
  "dialog.server.add.title": "Add a server",
  "dialog.server.edit.title": "Edit server",
  "dialog.server.add.url": "Address",
  "dialog.server.add.placeholder": "http://localhost:4096",
  "dialog.server.add.name": "Name",
  "dialog.server.add.namePlaceholder": "Optional, such as Lab workstation",
  "dialog.server.add.username": "User name",
  "dialog.server.add.usernamePlaceholder": "kestrune by default",
  "dialog.server.add.password": "Password",
  "dialog.server.add.passwordPlaceholder": "Empty if there is none",
  "dialog.server.add.button": "Add server",
  "dialog.server.add.checking": "Connecting…",
  "dialog.server.add.refused": "The server doesn’t accept this user name and password.",
  "dialog.server.add.error": "Couldn’t connect. Check the address, the user name and the password.",
  "dialog.server.preview.found": "A server answers here",
  "dialog.server.preview.missing": "No answer at this address",
  "dialog.server.notEncrypted": "This connection isn’t encrypted",
  "dialog.server.notEncrypted.advice":
    "Others on the network can read the password and everything else. It is safer to run {{command}} first, and then to add {{address}}.",
  "dialog.server.menu.edit": "Edit",
  "dialog.server.menu.default": "Set as default",
  "dialog.server.menu.defaultRemove": "Remove as default",
  "dialog.server.menu.delete": "Delete",
  "dialog.server.edit.taken": "Another server in the list has this address.",
  "dialog.server.delete.title": "Delete this server?",
  "dialog.server.delete.description":
    "Its tabs close, and what you have not sent in new conversations is lost. The conversations and files on the server stay.",
  "dialog.server.delete.action": "Delete server",
  "server.row.noUsername": "No user name",
  "server.health.success": "Reachable",
  "server.health.critical": "Unreachable",
  "server.health.refused": "Wrong password",
  "server.health.neutral": "Checking",
  "settings.section.server": "Server"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
