// The table of all product tools. Their names get the prefix "quorvel_".

import { LOCAL_BACKEND } from "#common/product.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { Bridge } from "#desktop/plugin/bridge.ts"
import { browserTool } from "#desktop/plugin/tool/browser.ts"
import { capabilityTools } from "#desktop/plugin/tool/capability.ts"
import { download, publicDownload } from "#desktop/plugin/tool/knowledge/download.ts"
import { documents, files, knowledge } from "#desktop/plugin/tool/knowledge/library.ts"
import { content, searchTool } from "#desktop/plugin/tool/knowledge/search.ts"
import { uploadProgress, uploadTools } from "#desktop/plugin/tool/knowledge/upload.ts"
import { latexEdit } from "#desktop/plugin/tool/latex/edit.ts"
import { latexImport } from "#desktop/plugin/tool/latex/import.ts"
import { latexCreate, latexCurrent, latexTools } from "#desktop/plugin/tool/latex/project.ts"
import { papersTool } from "#desktop/plugin/tool/papers.ts"
import { review, reviewUpload, reviewUploadProgress } from "#desktop/plugin/tool/review.ts"
import { scholarChat, scholarRoundtable } from "#desktop/plugin/tool/scholar.ts"
import { askToRead, type Tool, tool } from "#desktop/plugin/tool/tool.ts"
import {
  lambrekCreate,
  lambrekCurrent,
  writingAgent,
  writingImage,
  writingImport
} from "#desktop/plugin/tool/writing.ts"

/** Returns only the tools that work with the connected services, because each further tool distracts the model. */
export function toolsFor({ backend, config }: QuorvelClient, bridge?: Bridge): Record<string, Tool> {
  // Decides which groups of tools are added, and is also passed to the search, upload and paper
  // tools, which adapt to it.
  const hasCloud = backend !== LOCAL_BACKEND
  // Spreading `undefined` or `false` adds nothing, which leaves out the browser without a bridge
  // and the cloud groups on the local backend. The review tools need both a cloud and
  // `config.orrinford`. On equal keys the later entry would win silently, so names must differ
  // between the groups.
  return {
    latex_current: latexCurrent,
    latex_tools: latexTools,
    latex_edit: latexEdit,
    latex_create: latexCreate,
    latex_import: latexImport,
    ...capabilityTools,
    knowledge,
    files,
    documents,
    search: searchTool({ byWords: !hasCloud }),
    content,
    ...uploadTools({ hasCloud }),
    upload_progress: uploadProgress,
    download,
    papers: papersTool({ hasCloud }),
    ...(bridge && { browser: browserTool(bridge) }),
    ...(hasCloud && cloudTools),
    ...(hasCloud && config.orrinford && reviewTools)
  }
}

/**
 * Part of `cloudTools`, so it is not offered on the local backend. Unlike most calls here, the
 * client takes the account and the signal as separate arguments.
 */
const usage = tool({
  description: `Reads the account's coins and free tokens.`,
  args: {},
  ask: () => askToRead("account:usage"),
  call: (_, { client, options }) => client.usage(options.userID, options.signal)
})

/**
 * `toolsFor` uses this constant although it stands further down. That works as long as nobody
 * calls the function before the module has finished loading.
 */
const cloudTools = {
  public_download: publicDownload,
  scholar_chat: scholarChat,
  scholar_roundtable: scholarRoundtable,
  lambrek_current: lambrekCurrent,
  lambrek_create: lambrekCreate,
  writing_agent: writingAgent,
  writing_import: writingImport,
  writing_image: writingImage,
  usage
}

/**
 * With the prefix, the last key becomes `quorvel_review_upload_progress`, the name that the upload
 * tool's description gives to the model. Rename both together.
 */
const reviewTools = { review, review_upload: reviewUpload, review_upload_progress: reviewUploadProgress }
