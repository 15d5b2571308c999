import { GIT_LIST_MAX_OUTPUT_BYTES, resolvedGitPath, runGit } from '../../../../../base/node/git';

/** A submodule with files that are new or changed, in the long form of git's status. */
const OPEN_SUBMODULE = /^1 \S+ S.(?:M.|.U) (?:\S+ ){5}(.+)$/m;

/** Fails where a submodule has changes of its own, which no commit around it can take. */
export async function assertNoOpenSubmodule(root: string, gitPath = resolvedGitPath) {
  const limits = { gitPath, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const status = await runGit(['--no-optional-locks', 'status', '--porcelain=v2'], root, limits);
  const submodule = OPEN_SUBMODULE.exec(status)?.[1];
  if (!submodule) return;
  throw new Error(
    `Only the submodule ${submodule} can commit its own files. Commit them there first.`,
  );
}
