// Recognises files that programs write again on every run, so that nobody misses an earlier state of them.

const bytecode = /\.pyc$/
/** LaTeX writes these beside an ".aux" file. Without one, an ".out" file may hold the results of a long computation. */
const latexOutput = /\.(aux|bbl|bcf|blg|fdb_latexmk|fls|lof|log|lot|nav|out|run\.xml|snm|synctex\.gz|toc|vrb|xdv)$/

export const isBuildOutput = (name: string, exists: (name: string) => boolean) =>
  bytecode.test(name) || (latexOutput.test(name) && exists(name.replace(latexOutput, ".aux")))
