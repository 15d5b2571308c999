import { mkdtemp, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { KeyedQueue } from '../../../../../../base/common/keyed-queue';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { succeeds } from '../../../../../../base/common/succeeds';
import { canonicalPathKey } from '../../../../../../base/node/canonical-path';
import {
  isolatedFromInheritedRepository,
  withGitSettings,
  withProjectGitLock,
} from '../../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../../base/node/private-file';
import type { GitIdentity } from '../../publishing/commit';
import { type CheckpointGit, getGitOutput, runGitForCheckpoint } from './checkpoint-git';
import {
  CHECKPOINT_REF,
  canDetectDamagedCheckpoints,
  importFirstProjectCommit,
  readCheckpointTip,
} from './checkpoint-repository';
import { readLocalIgnoreRules } from './project-excludes';
import {
  type ExcludedPath,
  type Staging,
  type StagingResult,
  stageFilesForCheckpoint,
} from './stage-project';
import { lockCheckpointRepository, WORK_PREFIX } from './store-lock';

export interface CheckpointRequest {
  /** The project folder's path, without symbolic links. */
  projectPath: string;
  /** The private repository that stores the project's checkpoints. */
  repositoryPath: string;
  identity: GitIdentity;
  /** The ref that the checkpoint updates. By default, this is the ref for checkpoints of the project folder. */
  ref?: string;
  message?: string;
}

export interface CheckpointResult {
  commit: string;
  tree: string;
  parent: string | null;
  excluded: ExcludedPath[];
  /** Whether the project has unresolved conflicts, for example from a merge. */
  conflicted: boolean;
  /**
   * The error if secrets or other forbidden content couldn't be deleted from the checkpoint repository, otherwise null.
   */
  pruneError: string | null;
}

const INDEX_OF_CHAT = 'index-';
const FIRST_MESSAGE = "Save the project's files";
const MAX_UNUSED_INDEX_AGE_MS = 30 * 24 * 60 * 60_000;

const checkpoints = new KeyedQueue();

/**
 * A git alias that commits the index with a single command, because each start of a process blocks the main process for
 * a moment. It has three arguments: the ref to update, the ref's current commit (or an empty string), and the commit
 * message.
 */
const RECORD = `!f() {
  tree=$(git write-tree) &&
  commit=$(git commit-tree "$tree" \${2:+-p "$2"} -m "$3") &&
  git update-ref "$1" "$commit" "$2" &&
  echo "$tree $commit" || exit
  unset GIT_DIR GIT_WORK_TREE GIT_INDEX_FILE
  git ls-files -u || [ $? = 128 ]
}; f`;

/**
 * Doesn't wait until checkpoints are written to the disk, because the first one is often large. A lost checkpoint can
 * be created again.
 */
const NO_FSYNC_SETTINGS = canDetectDamagedCheckpoints ? [{ key: 'core.fsync', value: 'none' }] : [];

const identityEnvironment = ({ name, email }: GitIdentity) => ({
  GIT_AUTHOR_NAME: name,
  GIT_AUTHOR_EMAIL: email,
  GIT_COMMITTER_NAME: name,
  GIT_COMMITTER_EMAIL: email,
});

/** Deletes temporary files of interrupted checkpoints, and index files that haven't been used for a long time. */
async function removeLeftovers(repository: string, ref: string): Promise<void> {
  const names = await readdir(repository);
  const leftovers = names.filter((name) => name.startsWith(WORK_PREFIX));
  // Old index files can be deleted safely, because they only make a chat's next checkpoint faster.
  for (const name of names.filter((name) => name.startsWith(INDEX_OF_CHAT))) {
    const { mtimeMs } = await stat(join(repository, name));
    if (Date.now() - mtimeMs > MAX_UNUSED_INDEX_AGE_MS) leftovers.push(name);
  }
  // These lock files must be left over from a crash and can be deleted, because the caller has locked the whole
  // repository.
  const locks = [`${ref}.lock`, 'packed-refs.lock'];
  await Promise.all(
    [...leftovers, ...locks].map((name) =>
      rm(join(repository, name), { recursive: true, force: true }),
    ),
  );
}

async function writeExcludes(path: string, rules: string): Promise<void> {
  const currentRules = await readFileIfPresent(path);
  if (currentRules !== rules) await writeFile(path, rules, { mode: 0o600 });
}

/**
 * Stages the project's files. Reads only files that have changed since the last checkpoint, if its index still exists.
 * Files that can't be read keep their last saved version.
 */
async function stageFromLast(
  staging: Staging,
  lastCheckpoint: string | null,
  previousIndex: string,
  index: string,
) {
  // Reuse the previous index, so that git doesn't have to read unchanged files again.
  const hasPreviousIndex = await succeeds(rename(previousIndex, index));
  if (hasPreviousIndex) {
    const staged = await stageFilesForCheckpoint(staging, lastCheckpoint).catch(() => null);
    if (staged) return staged;
    await rm(index, { force: true });
  }
  if (lastCheckpoint) await getGitOutput(staging.inStore(['read-tree', lastCheckpoint]));
  return stageFilesForCheckpoint(staging, lastCheckpoint);
}

async function recordCheckpoint(
  request: CheckpointRequest,
  git: CheckpointGit,
  onStart: () => void,
): Promise<Omit<CheckpointResult, 'pruneError'> & Pick<StagingResult, 'mustPrune'>> {
  const { projectPath: project, repositoryPath: repository, identity, message } = request;
  const { ref = CHECKPOINT_REF } = request;
  await removeLeftovers(repository, ref);
  const excludesFile = join(repository, 'info/exclude');
  const [rules, tip] = await Promise.all([
    readLocalIgnoreRules(project, git),
    readCheckpointTip(repository, project, ref, git),
  ]);
  const isOfProject = ref === CHECKPOINT_REF;
  const parent =
    tip ?? (isOfProject ? await importFirstProjectCommit(repository, project, git) : null);
  await writeExcludes(excludesFile, rules);
  const workFolder = await mkdtemp(join(repository, WORK_PREFIX));
  const index = join(workFolder, 'index');
  const previousIndex = join(repository, isOfProject ? 'index' : INDEX_OF_CHAT + basename(ref));
  const env = {
    ...withGitSettings(isolatedFromInheritedRepository(), NO_FSYNC_SETTINGS),
    ...identityEnvironment(identity),
    GIT_INDEX_FILE: index,
  };
  const staging: Staging = {
    project,
    excludesFile,
    workFolder,
    inProject: (args, options) => git(args, project, options),
    inStore: (args, options) =>
      git(['--git-dir', repository, '--work-tree', project, ...args], project, {
        ...options,
        env,
      }),
  };
  try {
    onStart();
    const staged = await stageFromLast(staging, parent, previousIndex, index);
    const text = message ?? (tip ? 'Vostrel checkpoint' : FIRST_MESSAGE);
    const record = ['-c', `alias.record=${RECORD}`, 'record', ref, parent ?? '', text];
    const answer = await getGitOutput(staging.inStore(record), 'Could not record the checkpoint.');
    const [recorded = '', unmerged = ''] = answer.split('\n');
    const [tree = '', commit = ''] = recorded.split(' ');
    await rename(index, previousIndex).catch(() => {});

    const { excluded, mustPrune } = staged;
    return { commit, tree, parent, excluded, conflicted: unmerged !== '', mustPrune };
  } finally {
    await rm(workFolder, { recursive: true, force: true });
  }
}

/**
 * Saves the state of a project's files in the repository of its checkpoints. The project's own branches, index and
 * files aren't changed.
 */
export function createCheckpoint(
  request: CheckpointRequest,
  git: CheckpointGit = runGitForCheckpoint,
): Promise<CheckpointResult> {
  const { projectPath, repositoryPath } = request;
  /**
   * Deletes content that no checkpoint contains, such as secrets that were staged by mistake. Returns the error, or
   * null.
   */
  const prune = () =>
    getGitOutput(
      git(['--git-dir', repositoryPath, 'prune', '--expire=now'], projectPath),
      'Could not remove the excluded files from the checkpoint store.',
    ).then(() => null, getErrorMessage);

  return checkpoints.run(canonicalPathKey(repositoryPath), async () => {
    let release = async () => {};
    let hasStartedStaging = false;
    try {
      const { mustPrune, ...checkpoint } = await withProjectGitLock(projectPath, async () => {
        release = await lockCheckpointRepository(repositoryPath);
        return recordCheckpoint(request, git, () => {
          hasStartedStaging = true;
        });
      });
      return { ...checkpoint, pruneError: mustPrune ? await prune() : null };
    } catch (error) {
      // The failed checkpoint may have stored secrets in the repository, so they are deleted.
      const pruneError = hasStartedStaging ? await prune() : null;
      throw pruneError ? Object.assign(error as Error, { pruneError }) : error;
    } finally {
      await release();
    }
  });
}
