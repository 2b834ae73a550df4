// The dialog for opening and saving files. It has no access to the disk: it shows a list of entries and returns the
// user's next step.

import type { Entry, FileDialogStep, Listing } from "#desktop/host/page/contract.ts"
import { element, icon, onEnter, showModal } from "#desktop/host/page/frame/box.ts"

const openDialogs = new Map<string, (listing: Listing) => Promise<FileDialogStep>>()

export async function browse(box: string, listing: Listing): Promise<FileDialogStep> {
  const show = openDialogs.get(box) ?? (await createDialog(box, listing))
  return show(listing)
}

async function createDialog(box: string, first: Listing) {
  const { texts, title, wants, multiple, drives } = first
  let currentListing = first
  let step = Promise.withResolvers<FileDialogStep>()
  let cancelled = false

  const selectedNames = () => Array.from(list.selectedOptions, (option) => option.value)
  const go = (path: string) => step.resolve({ kind: "go", path })
  const confirm = () => {
    // A typed path is used even without pressing Enter.
    const typed =
      locationField.value === currentListing.folder || locationField.value === "" ? [] : [locationField.value]
    if (wants === "name") return step.resolve({ kind: "choose", names: [[...typed, name.value.trim()].join("/")] })
    step.resolve({ kind: "choose", names: typed.length > 0 ? typed : selectedNames() })
  }
  const activate = () => {
    const entry = currentListing.entries[list.selectedIndex]
    if (entry?.isFolder) go(entry.name)
    else if (entry) confirm()
  }

  const locationField = element("input", {
    ariaLabel: texts.location,
    spellcheck: false,
    onkeydown: onEnter(() => go(locationField.value))
  })
  const name = element("input", {
    ariaLabel: texts.name,
    value: first.name,
    spellcheck: false,
    onkeydown: onEnter(confirm)
  })
  const list = element("select", {
    size: 10,
    multiple,
    ariaLabel: title,
    ondblclick: activate,
    onkeydown: onEnter(activate)
  })
  list.onchange = () => {
    const entry = currentListing.entries[list.selectedIndex]
    if (entry && !entry.isFolder) name.value = entry.name
  }
  const folderName = element("input", { ariaLabel: texts.newFolder, placeholder: texts.newFolder, hidden: true })
  folderName.onkeydown = onEnter(
    () => folderName.value.trim() && step.resolve({ kind: "create", name: folderName.value.trim() })
  )
  const askFolderName = () => {
    Object.assign(folderName, { hidden: false, value: "" })
    folderName.focus()
  }
  const empty = element("p", { className: "empty" }, texts.empty)
  const problem = element("span")
  const alert = element("p", { role: "alert" }, icon("circle-alert"), problem)

  const dialog = element(
    "dialog",
    { className: "sheet files", ariaLabel: title },
    element("h1", {}, title),
    element(
      "nav",
      {},
      element("button", { title: texts.up, ariaLabel: texts.up, onclick: () => go("..") }, icon("arrow-up")),
      ...(drives.length > 1 ? drives : []).map((drive) =>
        element("button", { onclick: () => go(drive) }, drive.slice(0, 2))
      ),
      locationField
    ),
    folderName,
    element("div", { className: "listing" }, list, empty),
    wants === "name" && element("label", {}, texts.name, name),
    alert,
    element(
      "footer",
      {},
      wants !== "files" && element("button", { className: "aside", onclick: askFolderName }, texts.newFolder),
      element("button", { onclick: () => dialog.close() }, texts.cancel),
      element("button", { className: "main", onclick: confirm }, first.confirm)
    )
  )

  async function show(listing: Listing): Promise<FileDialogStep> {
    if (cancelled) return { kind: "cancel" }
    currentListing = listing
    step = Promise.withResolvers()
    problem.textContent = listing.problem
    alert.hidden = listing.problem === ""
    empty.hidden = listing.entries.length > 0
    list.replaceChildren(...listing.entries.map(option))
    // After an error, the typed text is kept.
    if (alert.hidden || locationField.value === "") {
      locationField.value = listing.folder
      folderName.hidden = true
      ;(wants === "name" ? name : list).focus()
    }
    return step.promise
  }

  const { closed } = await showModal(box, dialog)
  openDialogs.set(box, show)
  addEventListener(`dismiss ${box}`, () => openDialogs.delete(box), { once: true })
  void closed.then(() => {
    cancelled = true
    step.resolve({ kind: "cancel" })
  })
  return show
}

function option({ name, isFolder }: Entry): HTMLOptionElement {
  return element("option", { value: name, className: isFolder ? "folder" : "file" }, name)
}
