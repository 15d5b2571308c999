import { isMadeForConversation, listSecrets } from '../../../../../../base/node/git';
import { readGitHubOrigin } from '../../../../../../base/node/github-repository-name';
import { type IpcFailure, refuse } from '../../../../../shared/ipc-failure';
import type { OwnFilesAnswer, OwnFilesQuestion } from '../../../contract/git-actions';
import { MOST_NAMED, nameCommits } from '../../publishing/name-commits';
import { hasOtherHost } from '../../publishing/other-host';
import { readablePath } from '../checkpoints/checkpoint-git';
import { findOwnCommits, findSentFiles, type OwnCommit } from '../own-commits';
import { noteAgreed, noteLeftOut, readAgreed } from '../worktrees/carried-changes';
import { contentOf, filterFiles } from '../worktrees/file-versions';
import { findOwnFiles, type OwnFile, removeOwnFiles } from '../worktrees/own-files';

/** Whether what is committed in the checkout can get to another host than Vostrel Git. */
export type IsSent = (checkout: string) => Promise<boolean>;

/** By their names as git has them. */
async function findUnasked(
  checkout: string,
  isSent: IsSent,
): Promise<ReadonlyMap<string, OwnFile>> {
  const own = await findOwnFiles(checkout);
  if (own.size === 0 || !(await isSent(checkout))) return new Map();
  const agreed = await readAgreed(checkout);
  const secrets = await listSecrets(checkout);
  const isUnasked = (path: string, { origin }: OwnFile) =>
    !agreed.has(origin) && !secrets.has(readablePath(path));
  const unasked = await filterFiles(own, isUnasked);
  if (unasked.size === 0) return unasked;
  const isOnHost = await findSentFiles(checkout);
  return filterFiles(
    unasked,
    (name, { version, origin }) => !isOnHost({ name, content: contentOf(version), origin }),
  );
}

/** The user's own files that leave this computer with a commit of the worktree, and only with his yes. */
export const listUnaskedFiles = async (
  checkout: string,
  isSent: IsSent,
): Promise<ReadonlyMap<string, OwnFile>> =>
  new Map(
    Array.from(await findUnasked(checkout, isSent), ([path, file]) => [readablePath(path), file]),
  );

interface Settled {
  /** What the user has to be asked first; null for nothing. */
  question: OwnFilesQuestion | null;
  /** Whether the user's own files were taken out of the worktree. */
  hasLeftOut: boolean;
  /** A sentence for the user; empty where all originals are still there. */
  note: string;
}

interface CommitExtent {
  /** Only these are committed. */
  staged?: readonly string[];
  isSent: IsSent;
}

/**
 * Before a commit: does with the user's own files what he has said. The caller holds the checkout's lock.
 */
export async function settleOwnFiles(
  checkout: string,
  answer: OwnFilesAnswer | undefined,
  { staged, isSent }: CommitExtent,
): Promise<Settled> {
  const settled: Settled = { question: null, hasLeftOut: false, note: '' };
  const committed = staged && new Set(staged);
  const unasked = await findUnasked(checkout, isSent);
  const found = Array.from(unasked, ([path, file]) => ({
    ...file,
    path,
    name: readablePath(path),
  })).filter(({ name }) => !committed || committed.has(name));
  if (found.length === 0) return settled;
  const ownFiles = found.map(({ name }) => name);
  const named = new Set(answer?.names);
  if (!answer || ownFiles.some((name) => !named.has(name))) {
    const reworkedFiles = ownFiles.filter((_, place) => found[place]?.isReworked);
    return {
      ...settled,
      question: { ownFiles, ...(reworkedFiles.length > 0 && { reworkedFiles }) },
    };
  }
  if (answer.takesAlong) {
    await noteAgreed(
      checkout,
      found.map(({ origin }) => origin),
    );
    return settled;
  }
  const versions = new Map(found.map(({ path, version }) => [path, version]));
  const kept = await removeOwnFiles(checkout, versions);
  const inPlace = found.filter(({ path, origin }) => origin.startsWith(`${path}\n`));
  await noteLeftOut(
    checkout,
    inPlace.map(({ origin }) => origin),
  );
  if (!kept) return { ...settled, hasLeftOut: true };
  const [first = ''] = kept.names.map(readablePath);
  const note = `Your project folder doesn't have the same ${nameFiles(kept.names)}. What was left out is kept: git show ${kept.commit.slice(0, 10)}:${first}`;
  return { ...settled, hasLeftOut: true, note };
}

/** How a commit is put off that the user has to be asked about. */
export function askAboutOwnFiles(question: OwnFilesQuestion): IpcFailure & OwnFilesQuestion {
  const { ownFiles = [], reworkedFiles = [] } = question;
  const isReworked = new Set(reworkedFiles);
  const untouched = ownFiles.filter((name) => !isReworked.has(name));
  const sentences = [
    untouched.length > 0 &&
      `These files came from your project folder, and this chat hasn't changed them: ${untouched.join(', ')}.`,
    reworkedFiles.length > 0 &&
      `You have never committed these, and this chat has changed or moved them: ${reworkedFiles.join(', ')}.`,
    'Say first whether they go along.',
  ];
  return { ...refuse(sentences.filter(Boolean).join(' '), 'OWN_FILES'), ...question };
}

/** What he has agreed to send, by the ids of the commits. */
const agreedCommits = new Set<string>();
export const agreeToSend = (...commits: string[]) => {
  for (const commit of commits) agreedCommits.add(commit);
};

/** What he was told of. A chat can commit more while he thinks. */
const toldCommits = new Set<string>();

function nameFiles(paths: readonly string[]): string {
  const others = paths.length - MOST_NAMED;
  const named = paths.slice(0, MOST_NAMED).map(readablePath).join(', ');
  return others > 0 ? `${named} and ${others} more` : named;
}

/** Of a chat's own commit also says what of the user's is in it. */
const describeCommit = ({ subject, files }: OwnCommit): string =>
  files ? `${subject} (with your ${nameFiles(files.map(({ name }) => name))})` : subject;

/** The user's own commits that leave this computer with the checkout's branch, and only with his yes. */
export async function findUnaskedCommits(checkout: string, isSent: IsSent, isPush = false) {
  const { branch, commits, ...host } = await findOwnCommits(checkout, isPush);
  const agreed = await readAgreed(checkout);
  const isAgreed = ({ id, files }: OwnCommit) =>
    agreedCommits.has(id) || files?.every(({ origin }) => agreed.has(origin));
  const unasked = commits
    .filter((commit) => commit.isTakenBack || !isAgreed(commit))
    .map((commit) => ({ ...commit, subject: describeCommit(commit) }));
  const asked = unasked.length > 0 && (await isSent(checkout)) ? unasked : [];
  const wasTold = asked.every(({ id }) => toldCommits.has(id));
  for (const { id } of asked) toldCommits.add(id);
  return { branch, commits: asked, wasTold, ...host };
}

/** How the chat goes on without the commits, the newest first; what its agent has put into them stays. */
function tellHowToGoOn(branch: string, commits: readonly OwnCommit[]): string {
  if (commits.some(({ isRemade }) => isRemade)) {
    const shown = commits.map(({ id, before }) => (before ?? id).slice(0, 10)).join(' ');
    return `It lies in this chat's own work now. Its agent has to take out what your ${branch} lacks of this: git show ${shown}`;
  }
  const [newest, ...others] = commits.map(({ id, before, isRebased }) => ({
    id: id.slice(0, 10),
    before: before?.slice(0, 10),
    isRebased,
  }));
  const rebase = (last = '') => `git rebase --onto ${branch} ${last} --autostash`;
  const amended = others.filter(({ before }) => before);
  if (amended.length > 0 || newest?.isRebased) {
    const shown = [newest, ...amended].flatMap((commit) => {
      if (!commit?.before) return [];
      // Between the two lies also what others have done.
      return commit.isRebased
        ? `git range-diff --creation-factor=100 ${commit.before}^! ${commit.id}^!`
        : `git diff ${commit.before} ${commit.id}`;
    });
    return `They also hold this chat's own work: its agent has to take out the rest, and keep what these show: ${shown.join(', ')}`;
  }
  if (!newest?.before) return `Its agent can go on without it: ${rebase(newest?.id)}`;
  // As a commit of its own that follows the user's.
  const work = `git commit-tree -p ${newest.before} -m "Work of this chat" ${newest.id}:`;
  return `Its agent can go on without it, and keep its own work there: git replace ${newest.id} $(${work}) && ${rebase(newest.before)}; git replace -d ${newest.id}`;
}

/** Why work must stay here as long as it has commits that the user has taken back; null for none. */
export function refuseTakenBack(branch: string, commits: readonly OwnCommit[]): IpcFailure | null {
  const takenBack = commits.filter(({ isTakenBack }) => isTakenBack);
  if (takenBack.length === 0) return null;
  return refuse(
    `This chat still has what you have taken back on your ${branch}: ${nameCommits(takenBack)}. Nothing was sent. ${tellHowToGoOn(branch, takenBack)}`,
    'TAKEN_BACK',
  );
}

interface CommitsSettling {
  isSent: IsSent;
  /** He has said yes to those that he was told of. */
  sendsOwnCommits?: boolean;
  /** The branch goes to where git pushes it, which need not be the origin. */
  isPush?: boolean;
}

/** Before work is sent: why the user's own commits keep it here; null where they may go along, or none do. */
export async function settleOwnCommits(
  checkout: string,
  { isSent, sendsOwnCommits, isPush }: CommitsSettling,
): Promise<IpcFailure | null> {
  const found = await findUnaskedCommits(checkout, isSent, isPush);
  const { branch, commits, isHostEmpty, otherRemote } = found;
  const refusal = refuseTakenBack(branch, commits);
  if (refusal) return refusal;
  const isAgreed = sendsOwnCommits && found.wasTold;
  if (isAgreed) {
    agreeToSend(...commits.map(({ id }) => id));
    const files = commits.flatMap((commit) => commit.files ?? []);
    await noteAgreed(
      checkout,
      files.map(({ origin }) => origin),
    );
  }
  if (isAgreed || commits.length === 0) return null;
  const { repository } = await readGitHubOrigin(checkout);
  const origin = repository || !(await hasOtherHost(checkout)) ? 'GitHub' : 'origin';
  const host = otherRemote ?? origin;
  const named = `${nameCommits(commits)}. Nothing was sent.`;
  if (commits.every(({ files }) => files)) {
    return refuse(
      `This chat's agent has committed files that came from your project folder: ${named} To keep them here, have the agent commit its work again without them.`,
      'OWN_COMMITS',
    );
  }
  const count = commits.length === 1 ? 'a commit' : `${commits.length} commits`;
  const isOfChat = isMadeForConversation(checkout);
  const whose = branch ? `your ${branch}` : 'work of yours';
  const isMerged = commits.some(({ isElsewhere }) => isElsewhere);
  const from = isMerged ? 'has taken in work of yours, with' : `began on ${whose}, which has`;
  const began = isHostEmpty
    ? `${host} has nothing of this project yet, so ${whose} would go along, with ${count}`
    : `This chat ${from} ${count} that ${host} lacks`;
  const told = isOfChat ? began : `Your ${branch} has ${count} that ${host} lacks`;
  const isAllMerged = commits.every(({ isElsewhere }) => isElsewhere);
  const more = isAllMerged ? ' To keep it here, have the agent commit its work without it.' : '';
  return refuse(`${told}: ${named}${more}`, 'OWN_COMMITS');
}

/**
 * For whoever can't be asked while he waits, such as another device: fails where anything of the user's own would
 * go along with a chat's work. In his own folder he sends his own branch.
 */
export async function assertNothingUnasked(
  checkout: string,
  { isSending, ...extent }: CommitExtent & { isSending: boolean; isPush?: boolean },
): Promise<void> {
  if (!isMadeForConversation(checkout)) return;
  const { question } = await settleOwnFiles(checkout, undefined, extent);
  const refusal = question
    ? askAboutOwnFiles(question)
    : isSending && (await settleOwnCommits(checkout, extent));
  if (refusal) throw new Error(refusal.error);
}
