// The review product of the scripted cloud. Parsing and reviewing complete at once, unless a test changes `state`.

import * as z from "zod/mini"
import { HttpError } from "#desktop/local/http/error.ts"
import type { Cloud } from "#test/cloud/cloud.ts"

export type ScriptedReviews = ReturnType<typeof serveReviews>

const BASE = "/review"
const Presign = z.object({ filenames: z.array(z.string()), project_name: z.string() })

export const reviewReport = {
  final_synthesis: { summary: "选题有价值，论证须补充对照实验。" },
  score_summary: {
    display_total_score: 7.5,
    display_max_score: 10,
    dimensions: [{ key: "methodology", display_score: 7, display_max_score: 10, rationale: "样本量偏少。" }]
  },
  agents: {
    methodology: {
      synthesis: {
        summary: "方法描述清楚。",
        issues: [{ title: "缺少对照组", quote: "我们选取了 30 名学生", suggestion: "增设对照组。" }]
      }
    }
  }
}

export function serveReviews(cloud: Cloud) {
  const projects = new Map<string, { id: string; name: string; createdAt: string; files: Set<string> }>()
  /** The review task of each submitted project. */
  const tasks = new Map<string, string>()
  const state = { parsing: "completed", reviewing: "completed", report: reviewReport as unknown, charge: "" }

  function known(id: string) {
    const project = projects.get(id)
    if (!project) throw new HttpError("not_found", "There is no such project")
    return project
  }

  cloud.answer("POST", `${BASE}/upload/presign`, async ({ json }) => {
    const { filenames, project_name: name } = await json(Presign)
    const id = `review-${projects.size + 1}`
    projects.set(id, { id, name, createdAt: new Date().toISOString(), files: new Set() })
    const upload_urls = filenames.map((filename) => ({
      filename,
      url: `${cloud.url}${BASE}/storage/${id}/${encodeURIComponent(filename)}`,
      content_type: "application/octet-stream"
    }))
    return { project_id: id, upload_urls }
  })
  cloud.answer(
    "PUT",
    `${BASE}/storage/{id}/{name}`,
    ({ params }) => {
      known(params.id).files.add(params.name)
    },
    { isPublic: true }
  )
  cloud.answer("POST", `${BASE}/upload/process/{id}`, ({ params }) => ({
    task_id: `parse-${known(params.id).id}`,
    project_id: params.id
  }))
  cloud.answer("GET", `${BASE}/upload/task/{id}`, () => ({ status: state.parsing }))

  cloud.answer("GET", "/orrinford/projects", () =>
    [...projects.values()].map(({ files, ...project }) => ({ ...project, fileCount: files.size }))
  )
  cloud.answer("POST", "/orrinford/projects/{id}/evaluate", ({ params }) => {
    const task_id = `task-${known(params.id).id}`
    tasks.set(params.id, task_id)
    return { task_id }
  })
  cloud.answer("GET", "/orrinford/projects/{id}/history", ({ params }) => {
    const id = tasks.get(known(params.id).id)
    const billing = state.charge ? { charged_coins: state.charge } : null
    return id ? [{ id, status: state.reviewing, billing }] : []
  })
  for (const section of ["references", "language", "literature", "reviewers", "journals", "journals/comparison"])
    cloud.answer("GET", `/orrinford/projects/{id}/${section}`, () => [])
  cloud.answer("GET", "/orrinford/tasks/{id}", ({ params }) => ({
    id: params.id,
    status: state.reviewing,
    ...(state.reviewing === "completed" && { report: state.report })
  }))

  return {
    /**
     * What the product answers next: the states of its tasks, the report, and the cost of a review once it is settled.
     */
    state,
    projects,
    tasks,
    /** To add to the environment of the cloud. */
    env: { RZ_ORRINFORD_URL: cloud.url + BASE },
    /** Counts the requests that must not be repeated. */
    count: () => ({
      projects: cloud.seen("POST", `${BASE}/upload/presign`).length,
      files: cloud.requests.filter(({ method, path }) => method === "PUT" && path.startsWith(`${BASE}/storage/`))
        .length,
      parsed: cloud.requests.filter(({ path }) => path.startsWith(`${BASE}/upload/process/`)).length,
      submitted: cloud.requests.filter(({ path }) => path.endsWith("/evaluate")).length
    })
  }
}

/**
 * Compiles every LaTeX project to the same PDF at once. The PDF of the local services can't be used: its address is
 * theirs, not this cloud's.
 */
export function serveCompiler(cloud: Cloud, pdf = "%PDF-1.7 正文") {
  const jobs: { id: string; status: string; pdf_url: string }[] = []
  cloud.answer("GET", "/scripted.pdf", () => new Response(pdf, { headers: { "content-type": "application/pdf" } }), {
    isPublic: true
  })
  cloud.answer("POST", "/latex/projects/{id}/compile", () => {
    const id = `job-${jobs.length + 1}`
    jobs.unshift({ id, status: "success", pdf_url: `${cloud.url}/scripted.pdf` })
    return { job_id: id }
  })
  cloud.answer("GET", "/latex/projects/{id}/compile/status", () => jobs)
  return { jobs }
}
