// Turns pasted, dropped and picked files and texts into parts of the prompt.

import { createSignal, onCleanup } from "solid-js"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type PickedFile, usePlatform } from "#renderer/platform/platform.ts"
import { attachmentMime, toUtf8 } from "#renderer/prompt/attachment/type.ts"
import { replacementOf } from "#renderer/prompt/send/promote.ts"
import { fitsIntoPrompt } from "#renderer/prompt/send/request.ts"
import { type ImagePart, type InlinePart, isImage, textPart } from "#renderer/prompt/state/parts.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"

export type DragKind = "image" | "@mention"

interface AttachmentsInput {
  /** Returns the prompt that is currently shown. A file that is slow to read is still added to it. */
  capture: () => PromptState
  /** Inserts the part at the caret. */
  addPart: (part: InlinePart) => void
  /** The directory in which the file picker opens. */
  directory: () => string
  /** Allows attaching the same file more than once. */
  allowRepeats: boolean
  setDraggingType: (kind: DragKind | undefined) => void
}

/** The application's file trees put this before a dragged path. */
const PATH_PREFIX = "file:"

/** Smaller files are read instantly, without a loader. */
const SLOW_FILE_BYTES = 5_000_000

/** Word processors and slides use a vertical tab for a line break within a paragraph. */
const LINE_ENDS = /\r\n?|[\v\u2028\u2029]/g

// Module state, because reading a file can outlast its message box: each tab gets a new one when it is shown.
const [filesBeingRead, setFilesBeingRead] = createSignal<readonly { name: string; target: PromptState }[]>([])
const pending = new Map<PromptState, Promise<void>>()

export function createPromptInputAttachments(input: AttachmentsInput) {
  const platform = usePlatform()
  const dialog = useDialog()
  const { t, locale } = useLanguage()
  const isShown = (target: PromptState) => replacementOf(target) === input.capture()

  /** Adds the files in the given order. Shows one warning, however many of them are unsupported. */
  function addAttachments(files: readonly (PickedFile | undefined)[], target = input.capture(), fromClipboard = false) {
    const entries = files.map((file) => ({
      file,
      hideReading: file && file.size > SLOW_FILE_BYTES ? showReading(file.name, target) : undefined
    }))
    async function addAll() {
      const supported = []
      for (const { file, hideReading } of entries) {
        if (file) supported.push(await add(file, target, fromClipboard).catch(showFailureOf(file)))
        hideReading?.()
      }
      if (files.includes(undefined)) showRefusal("folderDropped")
      if (supported.includes(false)) showRefusal("pasteUnsupported")
    }
    const adding = (pending.get(target) ?? Promise.resolve()).then(addAll).finally(() => {
      if (pending.get(target) === adding) pending.delete(target)
    })
    pending.set(target, adding)
    return adding
  }

  const showRefusal = (kind: "folderDropped" | "pasteUnsupported") =>
    showToast({ title: t(`prompt.toast.${kind}.title`), description: t(`prompt.toast.${kind}.description`) })

  /** Shows the file's name above the message box until the returned function is called. */
  function showReading(name: string, target: PromptState) {
    const entry = { name, target }
    setFilesBeingRead((all) => [...all, entry])
    return () => setFilesBeingRead((all) => all.filter((other) => other !== entry))
  }

  /** Resolves to false if the file's type is not supported. */
  async function add(picked: PickedFile, pastedInto: PromptState, fromClipboard: boolean) {
    if (!(await fitsIntoPrompt(replacementOf(pastedInto).current(), picked.size)))
      throw new Error(t("prompt.error.tooLarge"))
    const file = await picked.read()
    const mime = await attachmentMime(file)
    if (!mime) return false
    const bytes = mime === "text/plain" ? await toUtf8(file, locale() === "zht" ? "big5" : "gb18030") : file
    const blob = await platform.draftStore.putBlob(bytes)
    const target = replacementOf(pastedInto)
    const sourcePath = platform.getPathForFile?.(file) || undefined
    const part: ImagePart = { type: "image", id: crypto.randomUUID(), filename: file.name, sourcePath, mime, blob }
    // Each image from the system clipboard gets a new name.
    const isSame = (other: ImagePart) =>
      other.blob.id === blob.id &&
      other.sourcePath === sourcePath &&
      (sourcePath !== undefined || fromClipboard || other.filename === file.name)
    if (!input.allowRepeats && target.current().filter(isImage).some(isSame))
      showToast(t("prompt.toast.attachmentDuplicate"))
    else target.set([...target.current(), part])
    return true
  }

  const showFailureOf = (file: PickedFile) => (error: unknown) => {
    showAttachFailure(t("prompt.toast.attachmentFailed", { name: file.name }), error)
    return true
  }

  async function handlePaste(event: ClipboardEvent) {
    const { clipboardData } = event
    if (!clipboardData) return
    event.preventDefault()
    event.stopPropagation()
    const text = clipboardData.getData("text/plain")
    // Word processors and spreadsheets also copy an image of the text.
    const isRichText = text.trim() !== "" && clipboardData.types.some((type) => /^text\/(rtf|html)$/.test(type))
    if (clipboardData.files.length > 0 && !isRichText) return addAttachments(filesOf(clipboardData))
    if (text) return input.addPart(textPart(text.replace(LINE_ENDS, "\n")))
    const target = input.capture()
    const image = await platform.readClipboardImage?.()
    if (image) await addAttachments([toPickedFile(image)], target, true)
  }

  /** Accepts drops anywhere in the window until the reactive owner is disposed. */
  function listenForDrops() {
    const listening = new AbortController()
    onCleanup(() => listening.abort())
    const listen = (type: "dragover" | "dragleave" | "drop", listener: (event: DragEvent) => unknown) =>
      document.addEventListener(type, listener, { signal: listening.signal })

    listen("dragover", (event) => {
      if (dialog.active) return
      event.preventDefault()
      const types = event.dataTransfer?.types ?? []
      if (types.includes("Files")) input.setDraggingType("image")
      else if (types.includes("text/uri-list")) input.setDraggingType("@mention")
    })
    listen("dragleave", (event) => event.relatedTarget ?? input.setDraggingType(undefined))
    listen("drop", handleDrop)
    // Another panel may handle the drop and stop its propagation.
    const endDrag = () => input.setDraggingType(undefined)
    document.addEventListener("drop", endDrag, { signal: listening.signal, capture: true })
  }

  function handleDrop(event: DragEvent) {
    if (dialog.active || !event.dataTransfer) return
    event.preventDefault()
    // A file manager may provide both the files and their "file:" URLs.
    if (event.dataTransfer.files.length > 0) return void addAttachments(filesOf(event.dataTransfer))
    const text = event.dataTransfer.getData("text/plain")
    const path = text.startsWith(PATH_PREFIX) && text.slice(PATH_PREFIX.length)
    if (path) return input.addPart({ ...textPart(`@${path}`), type: "file", path })
    const editor = event.target instanceof Element && event.target.closest('[data-slot="editor"]')
    const selection = getSelection()
    // Text that the user moves within the message box would be there twice.
    const isOwnText = selection?.isCollapsed === false && editor && editor.contains(selection.anchorNode)
    if (editor && text && !isOwnText) input.addPart(textPart(text.replace(LINE_ENDS, "\n")))
  }

  async function pick() {
    const target = input.capture()
    if (!platform.openAttachmentPickerDialog)
      return pickInPage((files) => void addAttachments(files.map(toPickedFile), target))
    await platform
      .openAttachmentPickerDialog({ multiple: true, defaultPath: input.directory() }, (files) =>
        addAttachments(files, target)
      )
      .catch((error: unknown) => showAttachFailure(t("common.requestFailed"), error))
  }

  /** The prompt must wait for this promise. Undefined if none of its files is still being read. */
  function pendingInShownPrompt() {
    const adding = [...pending].flatMap(([target, adding]) => (isShown(target) ? adding : []))
    return adding.length > 0 ? Promise.all(adding) : undefined
  }

  return {
    handlePaste,
    listenForDrops,
    pick,
    pending: pendingInShownPrompt,
    /** The names of large files that are still being read. */
    reading: () => filesBeingRead().flatMap(({ name, target }) => (isShown(target) ? name : []))
  }
}

const toPickedFile = (file: File): PickedFile => ({ name: file.name, size: file.size, read: async () => file })

/** Returns undefined for each folder, which would be a file that can't be read. */
const filesOf = ({ items }: DataTransfer) =>
  [...items]
    .filter(({ kind }) => kind === "file")
    .map((item) => (item.webkitGetAsEntry()?.isDirectory ? null : item.getAsFile()))
    .map((file) => (file ? toPickedFile(file) : undefined))

function pickInPage(onFiles: (files: File[]) => void) {
  const chooser = Object.assign(document.createElement("input"), { type: "file", multiple: true })
  chooser.addEventListener("change", () => onFiles([...(chooser.files ?? [])]))
  chooser.click()
}

function showAttachFailure(title: string, error: unknown) {
  console.warn("Could not attach a file", error)
  showToast({ variant: "error", title, description: error instanceof Error ? error.message : String(error) })
}
