// The client of the cloud. Each operation is a function of a `Cloud` in a file of its own; this class binds them all.

import { billingAudit } from "#desktop/cloud/billing/audit.ts"
import { coinHistory } from "#desktop/cloud/billing/history.ts"
import { sessionBilling } from "#desktop/cloud/billing/session.ts"
import { usage } from "#desktop/cloud/billing/usage.ts"
import { readLatexAsset } from "#desktop/cloud/capability/asset.ts"
import { ecosystem, ecosystemFile } from "#desktop/cloud/capability/call.ts"
import { adoptSessionProject, createSessionDocument, sessionProject } from "#desktop/cloud/conversation/project.ts"
import { latexSelection, wordSelection } from "#desktop/cloud/conversation/selection.ts"
import { modelFetch } from "#desktop/cloud/gateway/fetch.ts"
import { modelPrices, models } from "#desktop/cloud/gateway/models.ts"
import { documents, files, knowledge } from "#desktop/cloud/knowledge/collections.ts"
import { content } from "#desktop/cloud/knowledge/content.ts"
import { downloadURL, publicDownloadURL } from "#desktop/cloud/knowledge/download.ts"
import { find, search } from "#desktop/cloud/knowledge/search.ts"
import { clientSelection, writingSelection } from "#desktop/cloud/knowledge/selection.ts"
import { progress, upload } from "#desktop/cloud/knowledge/upload.ts"
import {
  cancelLatexCompile,
  compileReviewedLatex,
  latexPreview,
  latexSynctex,
  latexSynctexView,
  updateLatexEngine
} from "#desktop/cloud/latex/compile.ts"
import { latexPdf } from "#desktop/cloud/latex/pdf.ts"
import { latexFiles, latexProject, latexProjects, latexRead } from "#desktop/cloud/latex/project.ts"
import { reviewLatexEdits } from "#desktop/cloud/latex/review.ts"
import { createLatexFolder, uploadLatexFile } from "#desktop/cloud/latex/transfer.ts"
import {
  deleteLatexProject,
  latexTrashedProjects,
  purgeLatexProject,
  restoreLatexProject
} from "#desktop/cloud/latex/trash.ts"
import { latexNativeCatalog, latexNativeExecute, wordNativeCatalog, wordNativeExecute } from "#desktop/cloud/native.ts"
import { searchPapers } from "#desktop/cloud/papers/search.ts"
import { download, request } from "#desktop/cloud/request/request.ts"
import { send } from "#desktop/cloud/request/send.ts"
import { reviewProjects, reviewUploadProgress, uploadReview } from "#desktop/cloud/review/product.ts"
import { scholarChat, scholarRoundtable } from "#desktop/cloud/scholar/discussion.ts"
import { question } from "#desktop/cloud/scholar/question.ts"
import { adopt, load, logout, status } from "#desktop/cloud/session/saved.ts"
import { login } from "#desktop/cloud/session/tokens.ts"
import { type Cloud, type CloudSettings, endpoint } from "#desktop/cloud/settings.ts"
import { writingAgent } from "#desktop/cloud/writing/agent/task.ts"
import { writingDocument, writingDocuments, writingModes, writingProjects } from "#desktop/cloud/writing/documents.ts"
import { applyWritingFigure } from "#desktop/cloud/writing/figure.ts"
import { reuseGeneratedImage } from "#desktop/cloud/writing/image.ts"
import { uploadWritingImage } from "#desktop/cloud/writing/upload.ts"

/**
 * The client is itself the `Cloud` that its operations receive, so they share its config, its maps
 * and `lastActive`. A second client built from the same config has maps of its own, which lets the
 * tests use one in place of another process.
 */
export class QuorvelClient implements Cloud {
  readonly config: Cloud["config"]
  readonly backend: string
  /**
   * The only field that can be reassigned; of the two maps below, only the contents change.
   */
  lastActive = 0
  readonly selectionTurns: Cloud["selectionTurns"] = new Map()
  /**
   * `ecosystem` clears this map once a write or a metered call has settled, even if it failed,
   * since such a call may have changed what was listed. It handles "latex.pending" apart, without
   * clearing.
   */
  readonly latexListings: Cloud["latexListings"] = new Map()

  /**
   * Takes plain settings as well as the complete config of another client, whose `fetch` is then
   * kept.
   */
  constructor(config: CloudSettings & Partial<Cloud["config"]>) {
    // The fallback comes after the spread, so it also replaces a `fetch` that is explicitly
    // undefined. The global function is looked up once, here: replacing it later doesn't affect an
    // existing client.
    this.config = { ...config, fetch: config.fetch ?? fetch }
    // `config.backend` keeps the text as it was given, so the two may differ.
    this.backend = endpoint(config.backend)
  }

  /**
   * These initializers run before the constructor's body, when `config` and `backend` are still
   * unset. That works because `bind` only keeps the reference to the client; an initializer that
   * ran an operation at once would find no config. The bare name on the right is the imported
   * function, not the field. Being closures, the fields can be passed around without losing their
   * client.
   */
  readonly load = bind(this, load)
  readonly status = bind(this, status)
  readonly adopt = bind(this, adopt)
  readonly login = bind(this, login)
  readonly logout = bind(this, logout)

  readonly send = bind(this, send)
  /**
   * Operations call one another's functions directly: `usage`, for example, calls the imported
   * `request` with the client. Replacing this field on an instance therefore doesn't redirect
   * them.
   */
  readonly request = bind(this, request)
  readonly download = bind(this, download)

  /**
   * The caller chooses between these two by the kind of answer: this one returns what `request`
   * gives, the next one a file. Both build the request in the same way, so wrong parameters are
   * refused before anything is sent.
   */
  readonly ecosystem = bind(this, ecosystem)
  readonly ecosystemFile = bind(this, ecosystemFile)
  /**
   * The project id must be that of the project whose record lists the asset, because the address
   * has to lie in that project's folder.
   */
  readonly readLatexAsset = bind(this, readLatexAsset)

  readonly knowledge = bind(this, knowledge)
  readonly files = bind(this, files)
  readonly documents = bind(this, documents)
  readonly content = bind(this, content)
  readonly search = bind(this, search)
  readonly find = bind(this, find)
  readonly upload = bind(this, upload)
  readonly progress = bind(this, progress)
  readonly clientSelection = bind(this, clientSelection)
  readonly writingSelection = bind(this, writingSelection)
  readonly downloadURL = bind(this, downloadURL)
  readonly publicDownloadURL = bind(this, publicDownloadURL)
  readonly searchPapers = bind(this, searchPapers)

  readonly scholarChat = bind(this, scholarChat)
  readonly scholarRoundtable = bind(this, scholarRoundtable)
  readonly question = bind(this, question)

  readonly latexProjects = bind(this, latexProjects)
  readonly latexProject = bind(this, latexProject)
  readonly latexFiles = bind(this, latexFiles)
  readonly latexRead = bind(this, latexRead)
  readonly createLatexFolder = bind(this, createLatexFolder)
  readonly uploadLatexFile = bind(this, uploadLatexFile)
  readonly deleteLatexProject = bind(this, deleteLatexProject)
  readonly latexTrashedProjects = bind(this, latexTrashedProjects)
  readonly restoreLatexProject = bind(this, restoreLatexProject)
  readonly purgeLatexProject = bind(this, purgeLatexProject)
  readonly reviewLatexEdits = bind(this, reviewLatexEdits)

  readonly compileReviewedLatex = bind(this, compileReviewedLatex)
  readonly cancelLatexCompile = bind(this, cancelLatexCompile)
  readonly updateLatexEngine = bind(this, updateLatexEngine)
  readonly latexPreview = bind(this, latexPreview)
  readonly latexSynctex = bind(this, latexSynctex)
  readonly latexSynctexView = bind(this, latexSynctexView)
  /**
   * Takes the backend's answer about a PDF, not a project id: `ecosystemFile` hands it the answer
   * to "latex.pdf".
   */
  readonly latexPdf = bind(this, latexPdf)

  readonly latexNativeCatalog = bind(this, latexNativeCatalog)
  readonly latexNativeExecute = bind(this, latexNativeExecute)
  readonly wordNativeCatalog = bind(this, wordNativeCatalog)
  readonly wordNativeExecute = bind(this, wordNativeExecute)

  readonly writingProjects = bind(this, writingProjects)
  readonly writingDocuments = bind(this, writingDocuments)
  readonly writingDocument = bind(this, writingDocument)
  readonly writingModes = bind(this, writingModes)
  readonly applyWritingFigure = bind(this, applyWritingFigure)
  readonly reuseGeneratedImage = bind(this, reuseGeneratedImage)
  readonly uploadWritingImage = bind(this, uploadWritingImage)
  readonly writingAgent = bind(this, writingAgent)

  readonly reviewProjects = bind(this, reviewProjects)
  readonly uploadReview = bind(this, uploadReview)
  readonly reviewUploadProgress = bind(this, reviewUploadProgress)

  /**
   * Leaving out the choice reads the stored one, null clears it, and a file sets it once the
   * backend has confirmed it. Undefined and null are therefore not interchangeable here.
   */
  readonly latexSelection = bind(this, latexSelection)
  readonly wordSelection = bind(this, wordSelection)
  /**
   * An invalid conversation id gives undefined instead of an error, even when a project is to be
   * set.
   */
  readonly sessionProject = bind(this, sessionProject)
  /**
   * Waits for the conversation's lock only if there is a session and no explicit project;
   * otherwise the document is posted at once.
   */
  readonly createSessionDocument = bind(this, createSessionDocument)
  /**
   * Copies rather than moves: the draft's own record stays. A draft without a project, or a
   * session that already has one, is left alone without an error.
   */
  readonly adoptSessionProject = bind(this, adoptSessionProject)

  readonly modelFetch = bind(this, modelFetch)
  readonly models = bind(this, models)
  readonly modelPrices = bind(this, modelPrices)

  /**
   * A billing error that the backend reports comes back inside the result, whereas a failed
   * request rejects.
   */
  readonly usage = bind(this, usage)
  readonly coinHistory = bind(this, coinHistory)
  readonly billingAudit = bind(this, billingAudit)
  readonly sessionBilling = bind(this, sessionBilling)
}

/**
 * `Input` is inferred from whatever follows the operation's first parameter, so each field keeps
 * its argument and result types without a signature of its own.
 */
function bind<Input extends unknown[], Result>(cloud: Cloud, operation: (cloud: Cloud, ...input: Input) => Result) {
  return (...input: Input) => operation(cloud, ...input)
}
