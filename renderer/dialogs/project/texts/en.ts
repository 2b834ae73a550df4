/**
 * Holds the English texts of the project dialog and defines which keys exist. The type of this
 * object is merged into `Texts` and is also what the Chinese translations are checked against, so
 * a key is added or renamed here first. `as const` keeps each text as a literal type, including
 * the `{{color}}` placeholder.
 */
const texts = {
  "dialog.project.edit.title": "Edit project",
  "dialog.project.edit.name": "Name",
  "dialog.project.edit.icon": "Icon",
  "dialog.project.edit.icon.choose": "Choose a picture",
  "dialog.project.edit.icon.remove": "Remove the picture",
  "dialog.project.edit.icon.hint": "Click to choose a picture, or drop one here",
  "dialog.project.edit.icon.hintRemove": "Click to remove the picture, or drop another here",
  "dialog.project.edit.icon.size": "It is cropped to a square of 128 × 128",
  "dialog.project.edit.icon.unreadable": "Couldn’t read this picture. Try a PNG or a JPEG.",
  "dialog.project.edit.color": "Colour",
  "dialog.project.edit.color.select": "Choose {{color}}",
  "dialog.project.edit.color.pink": "pink",
  "dialog.project.edit.color.blue": "blue",
  "dialog.project.edit.color.orange": "orange",
  "dialog.project.edit.color.purple": "purple",
  "dialog.project.edit.color.cyan": "cyan",
  "dialog.project.edit.color.lime": "lime",
  "dialog.project.edit.startup": "Start-up command",
  "dialog.project.edit.startup.description": "Runs in each new workspace of this project",
  "dialog.project.edit.unsupported": "This server can’t store a project’s settings."
} as const
export default texts

/**
 * Declaration merging adds these keys to the shared interface at compile time only; it doesn't
 * load the texts.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
