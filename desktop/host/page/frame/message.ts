import type { Message, MessageAnswer } from "#desktop/host/page/contract.ts"
import { element, icon, onEnter, showModal } from "#desktop/host/page/frame/box.ts"

export async function showMessage(box: string, options: Message): Promise<MessageAnswer> {
  const { message, detail, defaultId, checkbox, input } = options
  let response = options.cancelId
  const answer = (index: number) => {
    response = index
    dialog.close()
  }

  const field = element("input", {
    value: input ?? "",
    ariaLabel: message,
    autofocus: true,
    onkeydown: onEnter(() => answer(defaultId))
  })
  const checkboxField = element("input", { type: "checkbox", checked: checkbox?.checked ?? false })
  const buttons = options.buttons.map((label, index) => {
    const isDefault = index === defaultId
    return element(
      "button",
      { className: isDefault ? "main" : "", autofocus: isDefault, onclick: () => answer(index) },
      label
    )
  })
  // The main button is the last one, as everywhere in the app.
  buttons.push(...buttons.splice(defaultId, 1))

  const dialog = element(
    "dialog",
    { className: "sheet message", role: "alertdialog", ariaLabel: message },
    element("h1", {}, options.warning && icon("triangle-alert"), message),
    detail !== "" && element("p", {}, detail),
    input !== undefined && field,
    checkbox && element("label", {}, checkboxField, checkbox.label),
    element("footer", {}, ...buttons)
  )
  const { closed } = await showModal(box, dialog)
  await closed
  return { response, checked: checkboxField.checked, input: field.value }
}
