import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import {
  resolveCommonGitFolder,
  findGitFolder,
  isChatWorktree,
  parseGitSettings,
  returnOnGitError,
  runGit,
} from '../../../base/node/git';
import type { ToolAnswer } from './agent-tool';
import { isInside } from './contained-path';
import { getGitPath } from './runtime-git-path';
import { splitShellCommands } from './secret-file-in-call';

/** In no branch: with that, files that the user has begun himself could be sent. Each worktree has its own. */
const KEPT = 'refs/worktree/set-aside';
const SET_ASIDE = `git add -A && kept=$(git stash create) && if [ "$kept" ]; then git update-ref ${KEPT} $kept "" && git reset -q --hard; else echo No local changes to save; fi`;
const BACK = [
  ['stash', 'apply', '-q', KEPT],
  ['reset', '-q'],
  ['update-ref', '-d', KEPT],
];
const BRING_BACK = `if git rev-parse -q --verify ${KEPT} >/dev/null; then ${BACK.map((words) => ['git', ...words].join(' ')).join(' && ')}; else echo Nothing was set aside; fi`;

/** What becomes of a command that would change it. */
export const SHARED_STASH_REFUSAL: ToolAnswer = {
  text: `Nothing was run: the user and all chats of a project share one list of stashes, and would get each other's files. Set your changes aside under a ref of this chat's own instead, which leaves the files as they were last committed: ${SET_ASIDE}
This brings your changes back: ${BRING_BACK}
Of git stash itself, list, show, create and apply can be used.`,
  reason:
    "Nothing was run: this chat's stashes would mix with yours. The agent can set its work aside elsewhere instead.",
  failed: true,
};

/** A turn may end before its agent has brought its work back. Answers what else the next one has to do. */
export async function restoreSetAsideChanges(folder: string): Promise<string> {
  const own = findGitFolder(folder);
  if (!own || !existsSync(join(own, KEPT))) return '';
  try {
    for (const words of BACK) await runGit(words, folder, { gitPath: getGitPath() });
    return '';
  } catch {
    return `not brought back yet. Do so first: ${BRING_BACK}`;
  }
}

/**
 * Where a rebase or merge can't bring open work back whole, git keeps that on top of the user's stashes. Takes
 * the chat's own out of there, and answers where it lies.
 */
export async function moveAutostashToChat(folder: string): Promise<string> {
  if (!isChatWorktree(folder)) return '';
  const git = (...args: string[]) => runGit(args, folder, { gitPath: getGitPath() });
  const list = ['log', '--walk-reflogs', '--format=%H %s', 'refs/stash', '--'];
  const stashes = (await git(...list).catch(() => '')).split('\n');
  if (!stashes.some((stash) => stash.endsWith(': autostash'))) return '';
  // No other worktree can be on this branch. Git before 2.36 names only its end, as the folder is called.
  const names = [await git('branch', '--show-current'), basename(folder)].filter(Boolean);
  const isOwn = (stash: string) => names.some((name) => stash.endsWith(` On ${name}: autostash`));
  const place = stashes.findIndex(isOwn);
  const [commit] = stashes[place]?.split(' ') ?? [];
  if (!commit) return '';
  const ref = `refs/worktree/autostash-${commit.slice(0, 10)}`;
  await git('update-ref', ref, commit);
  await git('stash', 'drop', '--quiet', `stash@{${place}}`);
  return `[Your changes are not in the stash, which is the user's, but in ${ref}: git stash apply brings them back from there.]`;
}

/** They leave the list as it is. */
const HARMLESS = /^(?:list|show|create|apply|-h|--help)$/;

/** Before the program that is meant. */
const ASSIGNMENT = /^\w+=/;
const RUNS_OTHERS =
  /^(?:sudo|doas|env|command|exec|time|timeout|nice|nohup|xargs|if|then|else|elif|while|until|do|!|\{)$/;
const GIT = /^(?:.*\/)?git$/;
/** The next word belongs to them. */
const HAS_VALUE = /^(?:-C|-c|--git-dir|--work-tree|--namespace|--config-env)$/;

/** Lines that are a text for a program, unless it is a shell; the rest of the first one is none of them. */
const LINES_OF_TEXT = /(?<!sh\s*)<<-?\s*(["']?)(\w+)\1([^\n]*)(?=\n)[\s\S]*?\n\s*\2\b/g;

interface GitCall {
  folder: string;
  /** From the subcommand on. */
  words: string[];
}

function gitCallOf(words: readonly string[], folder: string): GitCall | null {
  const isMeant = (word: string, place: number) => {
    const before = words.slice(0, place);
    const hasOther = before.some((other) => RUNS_OTHERS.test(other));
    return GIT.test(word) && (hasOther || before.every((other) => ASSIGNMENT.test(other)));
  };
  const git = words.findIndex(isMeant);
  if (git < 0) return null;
  let where = folder;
  let next = git + 1;
  for (; words[next]?.startsWith('-'); next += 1) {
    const option = words[next] ?? '';
    if (!HAS_VALUE.test(option)) continue;
    next += 1;
    if (option === '-C') where = resolve(where, words[next] ?? '');
  }
  return { folder: where, words: words.slice(next) };
}

/** All calls of git in a command, with the folders to which it goes for them. */
function gitCallsIn(command: string, folder: string): GitCall[] {
  const text = command
    .replace(LINES_OF_TEXT, '$3')
    .replace(/\\\n/g, ' ')
    .replace(/`/g, ' ; ')
    .replace(/[()]/g, ' ; $& ; ');
  const calls: GitCall[] = [];
  const left: string[] = [];
  let place = folder;
  for (const words of splitShellCommands(text)) {
    const [program, to = '~'] = words;
    // What runs between these comes back by itself.
    if (program === '(') left.push(place);
    else if (program === ')') place = left.pop() ?? place;
    else if (program === 'cd') place = resolve(place, to.replace(/^~(?=\/|$)/, homedir()));
    const call = gitCallOf(words, place);
    if (call) calls.push(call);
  }
  return calls;
}

type Aliases = ReadonlyMap<string, string>;

/** The folders in which a command changes the list of stashes. */
function placesOfStash(command: string, folder: string, aliases: Aliases): string[] {
  return gitCallsIn(command, folder).flatMap(({ folder: place, words }) => {
    const [name = '', ...rest] = words;
    if (name === 'stash') return HARMLESS.test(rest[0] ?? '') ? [] : [place];
    const meant = aliases.get(name.toLowerCase());
    if (!meant) return [];
    const line = meant.startsWith('!') ? meant.slice(1) : `git ${meant} ${rest.join(' ')}`;
    const others = new Map([...aliases].filter(([other]) => other !== name.toLowerCase()));
    return placesOfStash(line, place, others);
  });
}

async function readAliases(folder: string): Promise<Aliases> {
  const ask = ['config', '--null', '--get-regexp', '^alias\\.'];
  const options = { gitPath: getGitPath(), preserveOutput: true };
  const listed = await runGit(ask, folder, options).catch(returnOnGitError(''));
  return new Map(parseGitSettings(listed).map(({ key, value }) => [key.slice(6), value]));
}

/** Whether others have the same list there; a submodule of a chat shares its repository with the project's own. */
async function isShared(place: string, repository: string): Promise<boolean> {
  const own = findGitFolder(place);
  if (!own) return false;
  const common = await resolveCommonGitFolder(own);
  return common !== own || isInside(repository, common);
}

/**
 * Git has one list of stashes for all worktrees: of two agents that use it at once each would get the
 * other's files, or the user's. What the project's own programs do with it is theirs.
 */
export async function changesSharedStash(command: string, folder: string): Promise<boolean> {
  const own = findGitFolder(folder);
  if (!own || !/\bgit\b/.test(command)) return false;
  const repository = await resolveCommonGitFolder(own);
  for (const place of placesOfStash(command, folder, await readAliases(folder))) {
    if (await isShared(place, repository)) return true;
  }
  return false;
}
