// GitLab Duo: chat models behind GitLab's gateway, and workflow models, which differ between projects.

import type { DiscoveredWorkflowModel, GitLabProvider, GitLabWorkflowLanguageModel } from "gitlab-ai-provider"
import type { ProviderModel } from "#common/records/provider.ts"
import { fromCataloxModel } from "#server/provider/catalox/record.ts"
import { credentialByType, firstText, type Loader, userAgent } from "#server/provider/loader/loader.ts"
import { Package } from "#server/provider/package.ts"
import { fetchOverride, fetchWithTimeouts } from "#server/provider/request/http.ts"
import type { ModelLoader } from "#server/provider/sdk/sdk.ts"
import { asV4Model } from "#server/provider/sdk/v3-model.ts"
import type { WorkflowModel } from "#server/provider/workflow.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

export const gitlab: Loader = ({ options, credential, environment, directory }) => {
  const { api, oauth } = credentialByType(credential)
  // The token of a self-hosted instance must not be sent to gitlab.com.
  const configuredURL = firstText(options["instanceUrl"], oauth?.enterpriseUrl, environment["GITLAB_INSTANCE_URL"])
  const instanceUrl = configuredURL ?? "https://gitlab.com"
  const storedToken = oauth?.access ?? api?.key
  // The option takes precedence: it is the user's own token, or one that a plugin has just refreshed.
  const token = firstText(options["apiKey"], storedToken, environment["GITLAB_TOKEN"])
  if (token === undefined) {
    return { autoload: false, missing: 'GITLAB_TOKEN is missing. Set it, or connect the provider "gitlab".' }
  }
  const featureFlags = {
    duo_agent_platform_agentic_chat: true,
    duo_agent_platform: true,
    ...(options["featureFlags"] as Readonly<Record<string, boolean>> | undefined)
  }

  const getModel: ModelLoader = async (client, id, { aiGatewayHeaders: headers, workflowDefinition, workflowRef }) => {
    const sdk = client as GitLabProvider
    const { isWorkflowModel, VERSION } = await import("gitlab-ai-provider")
    if (!id.startsWith("duo-workflow-")) {
      const aiGatewayHeaders = {
        "User-Agent": userAgent(`gitlab-ai-provider/${VERSION}`),
        "anthropic-beta": "context-1m-2025-08-07",
        ...(headers as Readonly<Record<string, string>> | undefined)
      }
      return sdk.agenticChat(id, { aiGatewayHeaders, featureFlags })
    }
    return workflowModel(() => {
      const model = sdk.workflowChat(isWorkflowModel(id) ? id : "duo-workflow", {
        featureFlags,
        workingDirectory: directory,
        ...(typeof workflowDefinition === "string" && { workflowDefinition })
      })
      if (typeof workflowRef === "string") model.selectedModelRef = workflowRef
      return model
    })
  }

  const discoverModels = async () => {
    const { discoverWorkflowModels } = await import("gitlab-ai-provider")
    const getHeaders = () => (api ? { "PRIVATE-TOKEN": token } : { Authorization: `Bearer ${token}` })
    const instance = { instanceUrl, getHeaders, fetch: fetchWithTimeouts(options) }
    const { models } = await discoverWorkflowModels(instance, { workingDirectory: directory })
    return models.map((model) => fromDiscovered(model, instanceUrl))
  }

  return {
    autoload: true,
    options: { instanceUrl, apiKey: token, featureFlags },
    optionsFor: (options) => ({
      ...options,
      fetch: failOn401(fetchOverride(options) ?? fetchWithoutTimeout, instanceUrl)
    }),
    getModel,
    ...(storedToken !== undefined && { discoverModels })
  }
}

/**
 * Throws if the instance refuses the token. Otherwise, the package would search the computer for another token, which
 * may belong to another account. If the gateway responds with 401, the package only requests a new access token from
 * the instance.
 */
const failOn401 =
  (send: typeof fetch, instanceUrl: string): typeof fetch =>
  async (url, init) => {
    const response = await send(url, init)
    if (response.status !== 401 || !String(url).startsWith(`${instanceUrl}/api/`)) return response
    await response.body?.cancel()
    throw new Error('GitLab refuses the token. Connect the provider "gitlab" anew, or set GITLAB_TOKEN.')
  }

/**
 * Each session has its own model, because the package stores the callbacks in it. With a shared one, sessions would run
 * each other's tools.
 */
function workflowModel(make: () => GitLabWorkflowLanguageModel): WorkflowModel {
  const modelsBySession = new Map<string, GitLabWorkflowLanguageModel>()
  return {
    ...asV4Model(make()),
    hostedBy({ sessionID, approved, execute, approve }) {
      const model = modelsBySession.get(sessionID) ?? make()
      modelsBySession.set(sessionID, model)
      model.sessionID = sessionID
      model.sessionPreapprovedTools = approved
      model.approvalHandler = approve
      model.toolExecutor = async (name, args, requestID) => {
        const outcome = await execute(name, args, requestID)
        // With this error, the package would write the file itself, although a permission rule has removed the tool.
        const isWithheld = /^(edit|write)$/.test(name) && outcome.error?.startsWith("Unknown tool:")
        return isWithheld ? { result: "", error: `The tool "${name}" is not available` } : outcome
      }
      return asV4Model(model)
    }
  }
}

const fromDiscovered = ({ id, ref, name, context, output }: DiscoveredWorkflowModel, api: string): ProviderModel => ({
  ...fromCataloxModel(
    { id: "gitlab", name: "GitLab", api, npm: Package.gitlab.npm },
    {
      id,
      name: `Agent Platform (${name})`,
      family: "",
      limit: { context, output },
      reasoning: true,
      reasoning_options: [],
      attachment: true,
      modalities: { input: ["text", "image", "pdf"], output: ["text"] }
    }
  ),
  options: { workflowRef: ref }
})
