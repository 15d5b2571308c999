import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import {
  findGitFolder,
  isChatWorktree,
  parseGitSettings,
  resolveCommonGitFolder,
  returnOnGitError,
  runGit,
} from '../../../base/node/git';
import type { ToolAnswer } from './agent-tool';
import { isPathInside } from './contained-path';
import { getGitPath } from './runtime-git-path';
import { splitShellCommands } from './secret-file-in-call';

/**
 * The ref under which an agent saves changes temporarily, instead of using `git stash`. Every worktree has its own ref
 * with this name. A branch would be unsuitable, because branches are pushed, and the changes may include the user's
 * unfinished files.
 */
const SET_ASIDE_REF = 'refs/worktree/set-aside';
const SET_ASIDE = `git add -A && kept=$(git stash create) && if [ "$kept" ]; then git update-ref ${SET_ASIDE_REF} $kept "" && git reset -q --hard; else echo No local changes to save; fi`;
const RESTORING_COMMANDS = [
  ['stash', 'apply', '-q', SET_ASIDE_REF],
  ['reset', '-q'],
  ['update-ref', '-d', SET_ASIDE_REF],
];
const BRING_BACK = `if git rev-parse -q --verify ${SET_ASIDE_REF} >/dev/null; then ${RESTORING_COMMANDS.map((words) => ['git', ...words].join(' ')).join(' && ')}; else echo Nothing was set aside; fi`;

/** The answer to a command that would change the list of stashes, which all worktrees share. */
export const SHARED_STASH_REFUSAL: ToolAnswer = {
  text: `The command was not run: the user and all chats of a project share one stash list, so they could get each other's files. To stash your changes for this chat only, run: ${SET_ASIDE}
To restore them, run: ${BRING_BACK}
Of the git stash commands, you can use list, show, create and apply.`,
  reason:
    'Vostrel did not run this git command, because it could change or delete your own stashes. The agent can use other commands to stash its changes.',
  failed: true,
};

/**
 * Restores the changes that an agent has set aside, but not restored before its turn ended. If that fails, returns a
 * message that tells the next turn how to restore them.
 */
export async function restoreChangesSetAsideByAgent(folder: string): Promise<string> {
  const gitFolder = findGitFolder(folder);
  if (!gitFolder || !existsSync(join(gitFolder, SET_ASIDE_REF))) return '';
  try {
    for (const words of RESTORING_COMMANDS) await runGit(words, folder, { gitPath: getGitPath() });
    return '';
  } catch {
    return `not restored yet. To restore them first, run: ${BRING_BACK}`;
  }
}

/**
 * Moves a chat's autostash out of the stash list, which the user's checkout shares, and tells the agent where it is.
 */
export async function preserveAutostashAndExplainToAgent(chatWorktree: string): Promise<string> {
  if (!isChatWorktree(chatWorktree)) return '';
  const git = (...args: string[]) => runGit(args, chatWorktree, { gitPath: getGitPath() });
  // Git fails if there are no stashes, so an error counts as an empty list.
  const listStashes = ['log', '--walk-reflogs', '--format=%H %s', 'refs/stash', '--'];
  const stashList = await git(...listStashes).catch(() => '');
  const stashes = stashList.split('\n');
  const hasAutostash = stashes.some((stash) => stash.endsWith(': autostash'));
  if (!hasAutostash) return '';

  const branch = await git('branch', '--show-current');
  // Git before 2.36 shortens branch names in stash messages to the last part, which equals the worktree's folder name.
  // So both names are searched for.
  const branchNames = [branch, basename(chatWorktree)].filter(Boolean);
  const stashIndex = stashes.findIndex((stash) =>
    branchNames.some((name) => stash.endsWith(` On ${name}: autostash`)),
  );
  const commitId = stashes[stashIndex]?.split(' ')[0];
  if (!commitId) return '';

  const ref = `refs/worktree/autostash-${commitId.slice(0, 10)}`;
  await git('update-ref', ref, commitId);
  await git('stash', 'drop', '--quiet', `stash@{${stashIndex}}`);
  return `[Git stashed your changes automatically. They are not in the stash list, but in ${ref}: to restore them, pass this ref to git stash apply.]`;
}

/** Matches the subcommands of `git stash` that don't change the list of stashes. */
const READING_SUBCOMMANDS = /^(?:list|show|create|apply|-h|--help)$/;

/** Matches the assignment of an environment variable, which may come before a program's name. */
const ASSIGNMENT = /^\w+=/;
const COMMAND_PREFIXES =
  /^(?:sudo|doas|env|command|exec|time|timeout|nice|nohup|xargs|if|then|else|elif|while|until|do|!|\{)$/;
const GIT = /^(?:.*\/)?git$/;
/** Matches the options of git whose value is the next word. */
const HAS_VALUE = /^(?:-C|-c|--git-dir|--work-tree|--namespace|--config-env)$/;

/** Matches a here-document, such as `cat <<EOF`, unless it is the input of a shell. */
const HERE_DOCUMENT = /(?<!sh\s*)<<-?\s*(["']?)(\w+)\1([^\n]*)(?=\n)[\s\S]*?\n\s*\2\b/g;

interface GitCall {
  folder: string;
  words: string[];
}

function canProgramFollow(words: readonly string[]): boolean {
  return (
    words.some((word) => COMMAND_PREFIXES.test(word)) ||
    words.every((word) => ASSIGNMENT.test(word))
  );
}

/** Finds the git call in a command that is split into words. Returns null if the command doesn't run git. */
function findGitCall(words: readonly string[], folder: string): GitCall | null {
  const gitIndex = words.findIndex(
    (word, index) => GIT.test(word) && canProgramFollow(words.slice(0, index)),
  );
  if (gitIndex < 0) return null;

  const remainingWords = words.slice(gitIndex + 1);
  let callFolder = folder;
  while (remainingWords[0]?.startsWith('-')) {
    const option = remainingWords.shift() ?? '';
    const value = HAS_VALUE.test(option) ? remainingWords.shift() : undefined;
    if (option === '-C') callFolder = resolve(callFolder, value ?? '');
  }
  return { folder: callFolder, words: remainingWords };
}

/** Returns all git commands in a shell command, with the folders in which they run. */
function findGitCalls(command: string, folder: string): GitCall[] {
  // Removes the text of here-documents, joins continued lines, and separates commands in parentheses or backticks from
  // the others.
  const text = command
    .replace(HERE_DOCUMENT, '$3')
    .replace(/\\\n/g, ' ')
    .replace(/`/g, ' ; ')
    .replace(/[()]/g, ' ; $& ; ');
  const calls: GitCall[] = [];
  const outerFolders: string[] = [];
  let currentFolder = folder;
  for (const words of splitShellCommands(text)) {
    // `cd` without an argument changes to the home folder.
    const [program, firstArgument = '~'] = words;
    // A `cd` in a subshell has no effect after the subshell.
    if (program === '(') {
      outerFolders.push(currentFolder);
    } else if (program === ')') {
      currentFolder = outerFolders.pop() ?? currentFolder;
    } else if (program === 'cd') {
      const newFolder = firstArgument.replace(/^~(?=\/|$)/, homedir());
      currentFolder = resolve(currentFolder, newFolder);
    }
    const call = findGitCall(words, currentFolder);
    if (call) calls.push(call);
  }
  return calls;
}

type Aliases = ReadonlyMap<string, string>;

/** Returns the folders in which a command changes the list of stashes. */
function findStashFolders(command: string, folder: string, aliases: Aliases): string[] {
  return findGitCalls(command, folder).flatMap((call) => {
    const [subcommand = '', ...rest] = call.words;
    if (subcommand === 'stash') {
      const isReading = READING_SUBCOMMANDS.test(rest[0] ?? '');
      return isReading ? [] : [call.folder];
    }
    const aliasName = subcommand.toLowerCase();
    const alias = aliases.get(aliasName);
    if (!alias) return [];

    // An alias that begins with an exclamation mark is a shell command.
    const aliasCommand = alias.startsWith('!') ? alias.slice(1) : `git ${alias} ${rest.join(' ')}`;
    // Leaves out this alias, so that an alias that calls itself doesn't lead to an endless recursion.
    const otherAliases = new Map([...aliases].filter(([name]) => name !== aliasName));
    return findStashFolders(aliasCommand, call.folder, otherAliases);
  });
}

async function readAliases(folder: string): Promise<Aliases> {
  const ask = ['config', '--null', '--get-regexp', '^alias\\.'];
  const options = { gitPath: getGitPath(), preserveOutput: true };
  const listed = await runGit(ask, folder, options).catch(returnOnGitError(''));
  return new Map(parseGitSettings(listed).map(({ key, value }) => [key.slice(6), value]));
}

async function sharesStashList(folder: string, repository: string): Promise<boolean> {
  const gitFolder = findGitFolder(folder);
  if (!gitFolder) return false;
  const common = await resolveCommonGitFolder(gitFolder);
  return common !== gitFolder || isPathInside(repository, common);
}

/**
 * Returns whether a command could change stashes of the user or of other agents. All worktrees of a repository share
 * one list of stashes.
 */
export async function modifiesSharedStash(command: string, folder: string): Promise<boolean> {
  const gitFolder = findGitFolder(folder);
  if (!gitFolder || !/\bgit\b/.test(command)) return false;
  const repository = await resolveCommonGitFolder(gitFolder);
  for (const stashFolder of findStashFolders(command, folder, await readAliases(folder))) {
    if (await sharesStashList(stashFolder, repository)) return true;
  }
  return false;
}
