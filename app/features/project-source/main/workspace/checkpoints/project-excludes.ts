import { join, resolve } from 'node:path';
import {
  type CommandResult,
  findGitFolder,
  hasGitEntry,
  resolveCommonGitFolder,
} from '../../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../../base/node/private-file';
import { type CheckpointGit, decodeGitPath, describeGitFailure } from './checkpoint-git';

const UNREADABLE = 'Could not read the project folder.';

const readRules = async (path: string, description: string): Promise<string> => {
  try {
    return (await readFileIfPresent(path)) ?? '';
  } catch {
    throw new Error(`Could not read the project's ${description} (${path}).`);
  }
};

function refuse(result: CommandResult, fallback: string): never {
  throw new Error(describeGitFailure(result, result.spawnError ? UNREADABLE : fallback));
}

/**
 * Returns the path of the ignore file that is specified in the project's own git settings. A setting of the worktree
 * takes precedence.
 */
function findOwnExcludesFile(project: string, result: CommandResult): string | null {
  // Exit code 1 only means that there is no such setting.
  if (result.spawnError || result.code > 1) {
    refuse(result, "Could not read the project's core.excludesFile setting.");
  }
  // Git prints the scope of each setting before its value.
  const fields = result.stdout.split('\0');
  const valueIn = (scope: string) => {
    const scopeIndex = fields.findLastIndex((field, index) => index % 2 === 0 && field === scope);
    return scopeIndex < 0 ? null : fields[scopeIndex + 1];
  };
  const value = valueIn('worktree') ?? valueIn('local');
  return value ? resolve(project, decodeGitPath(value)) : null;
}

/** Returns the project's ignore rules that aren't in `.gitignore` files. The user's global rules aren't included. */
export async function readLocalIgnoreRules(project: string, git: CheckpointGit): Promise<string> {
  // Returns no rules if the project is only a subfolder of a repository, because the paths in the repository's rules
  // are relative to the repository's root.
  const gitFolder = hasGitEntry(project) && findGitFolder(project);
  if (!gitFolder) return '';
  const common = await resolveCommonGitFolder(gitFolder);
  const [rules = '', ...settings] = await Promise.all([
    readRules(join(common, 'info/exclude'), 'local exclude rules'),
    readRules(join(common, 'config'), 'settings'),
    readRules(join(gitFolder, 'config.worktree'), 'settings'),
  ]);
  const command = ['config', '--null', '--show-scope', '--path', '--get-all', 'core.excludesFile'];
  // Ask git for the excludes file only if the settings may define one, because starting a process is slow.
  const excludesFile = settings.some((text) => /excludesfile|include/i.test(text))
    ? findOwnExcludesFile(project, await git(command, project))
    : null;
  const ownRules = excludesFile ? await readRules(excludesFile, 'core.excludesFile') : '';
  return ownRules ? `${ownRules}\n${rules}` : rules;
}
