import type { Translator } from "#renderer/kit/language/texts.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { dismissToast, showToast, toasts } from "#renderer/kit/toast/toast.ts"
import { MissingAttachmentError, PromptTooLargeError } from "#renderer/prompt/send/request.ts"
import { WorktreeTimeoutError } from "#renderer/prompt/send/worktree.ts"
import { formatServerError, missingFolder, serverErrorStatus } from "#renderer/sync/server/error.ts"

/** The server's message about an unreadable image. Its advice is left out, because ours says the same. */
const UNREADABLE_PICTURE = /^Image could not be decoded: (.+?)(?:\. \S+ pictures are not supported.*)?$/

const missingSubject = (folder: string) => `missing:${pathKey(folder)}`

/** If the folder is missing, the notice stays until a prompt is sent there. */
export function showFailure(
  title: string,
  error: unknown,
  t: Translator["t"],
  description = describeSendFailure(error, t)
) {
  const folder = missingFolder(error)
  const lasting = folder !== undefined && { persistent: true, subjectID: missingSubject(folder) }
  showToast({ variant: "error", title, description, ...lasting })
}

export function dismissFolderNotices(directory: string) {
  const subject = missingSubject(directory)
  for (const { id, options } of toasts()) if (options().subjectID === subject) dismissToast(id)
}

/** Returns why a prompt was not sent, in the user's language if the message is ours. */
export function describeSendFailure(error: unknown, t: Translator["t"]) {
  if (error instanceof WorktreeTimeoutError) return t("prompt.error.worktreeTimeout")
  if (error instanceof MissingAttachmentError) return t("prompt.error.attachmentMissing", { name: error.filename })
  if (error instanceof PromptTooLargeError || serverErrorStatus(error) === 413) return t("prompt.error.tooLarge")
  // `fetch` rejects with a TypeError if the server can't be reached.
  const isUnreachable = error instanceof Error && [error, error.cause].some((cause) => cause instanceof TypeError)
  if (isUnreachable) return t("prompt.error.unreachable")
  const reason = formatServerError(error, t, t("common.requestFailed"))
  const picture = UNREADABLE_PICTURE.exec(reason)?.[1]
  return picture ? t("prompt.error.pictureUnreadable", { name: picture }) : reason
}
