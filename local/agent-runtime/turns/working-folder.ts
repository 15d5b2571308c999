import { setTimeout as sleep } from 'node:timers/promises';
import {
  HostActionErrorCode,
  HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { isHiddenFromCollaborator } from '../../../base/common/collaborator-permissions';
import {
  findCheckoutProblem,
  isCollaboratorWorktree,
  takeRepairNoteForAgent,
} from '../../../base/node/git';
import type { HidingRule } from '../../../base/node/hidden-file';
import { type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import { ToolRefusal } from '../tools/contained-path';
import type { ProjectPaths } from '../tools/project-paths';
import type { TurnCollaborator } from './turn-collaborator';

/** Longer than the desktop may take for one answer. */
const ANSWER_WITHIN_MS = 200_000;
const PATIENCE_MS = 60_000;
/** The project's own hooks have ten minutes for a new worktree. */
const PATIENCE_WITH_DESKTOP_MS = 11 * 60_000;
const PAUSE_MS = 1000;
/** Most worktrees are there sooner. */
const LONG_WAIT_MS = 3000;
const LONG_WAIT = "The project's files are saved and copied first. A large folder takes a while.";
/** The desktop is about to know it. */
const UNCONFIRMED = /could not (?:be )?confirm/;

const NEW_PLACE = `This chat now works in a worktree of its own, which has the project's files. Uncommitted changes came along unless an unfinished merge made them. What git ignores did not come along, such as installed packages and .env files: install or create what your commands need.`;

const GUEST_PLACE = `This chat now works in a worktree of its own, which has the project's files as they were committed. Installed packages and .env files did not come along: install or create what your commands need.`;

const FRESH_PLACE = `The pull request of this chat's earlier worktree is merged or closed. The chat now works in a new one, with all that is merged; commits that only the project's folder has are missing there. Installed packages and .env files did not come along: install or create what your commands need.`;

const RESTORED_PLACE = `This chat's worktree was gone. It is there again, with what was committed. Installed packages and .env files did not come back: install or create what your commands need.`;

const placeAfterLoss = (folder: string) =>
  `This chat's earlier worktree, ${folder}, no longer belongs to the project's repository. The chat now works in a new one, with what was committed. If the old folder is still there, bring over what is missing here. Installed packages and .env files did not come along: install or create what your commands need.`;

interface Binding {
  folder: string;
  project: string;
}

/** How long it is worth asking again; zero for a refusal that stays. */
type Answer =
  /** The note says what is to be known of the files there. */
  { binding: Binding; note: string } | { refusal: string; patienceMs: number };

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function readAnswer(response: unknown): Answer {
  const { outcome } = HostActionResponse.fromJSON(response);
  if (outcome?.$case === 'result') {
    const { git, note } = outcome.result as { git?: Record<string, unknown>; note?: unknown };
    const folder = textOf(git?.worktree_path) || textOf(git?.resolved_project_path);
    const binding = { folder, project: textOf(git?.repo_root) || folder };
    if (folder) return { binding, note: textOf(note) };
  }
  if (outcome?.$case !== 'error') {
    return { refusal: 'The desktop did not say where this chat works.', patienceMs: 0 };
  }
  const { code, message, retryable } = outcome.error;
  if (code === HostActionErrorCode.DEADLINE_EXCEEDED) {
    return { refusal: message, patienceMs: PATIENCE_WITH_DESKTOP_MS };
  }
  const mayChange = retryable || UNCONFIRMED.test(message);
  return { refusal: message, patienceMs: mayChange ? PATIENCE_MS : 0 };
}

/**
 * Where a conversation's agent works. Until its first change it may look at the project's own folder;
 * then the desktop says where it writes, so that chats of one project don't get into each other's way.
 */
export class WorkingFolder {
  #preparing: Promise<string> | null = null;
  /** Where another agent of the chat has gone meanwhile, and what is to be known of it. */
  #moved: { binding: Binding; news: string } | null = null;

  constructor(
    private readonly conversationId: string,
    private binding: Binding,
    private readonly requests: CloudRequests,
    private readonly paths: ProjectPaths,
    /** Those of all turns that run now. */
    private readonly places: ReadonlySet<WorkingFolder>,
    /** Whether the folder is the chat's own, and not only one to look around in. */
    private isOwn: boolean,
    /** The chat's worktree, where that is lost. */
    private lost: string | null = null,
  ) {}

  get folder(): string {
    return this.binding.folder;
  }

  /** Where the agent may look around at once; a guest's has to be made first. */
  getReadableFolder(guest: TurnCollaborator | null): string | null {
    return guest && !this.isOwn ? null : this.folder;
  }

  /** The repository's own checkout, whichever worktree this is. */
  get project(): string {
    return this.binding.project;
  }

  /**
   * Before a call. All agents of a chat work in the same folder, whichever of them has made the first
   * change. Answers what the agent has to know of a new place; empty where it stays.
   */
  followOtherAgents(): string {
    const moved = this.#moved;
    this.#moved = null;
    if (!moved || this.#preparing || moved.binding.folder === this.folder) return '';
    this.binding = moved.binding;
    this.isOwn = true;
    this.lost = null;
    return moved.news;
  }

  /** Before anything is done there for a guest, who sees nothing but the chat's own folder. */
  async prepareForGuest(
    guest: TurnCollaborator,
    signal: AbortSignal,
    progress: (text: string) => void,
  ): Promise<string> {
    return this.isOwn ? '' : await this.prepare(signal, progress, guest);
  }

  /** Files whose contents are the host's alone. */
  async getHidingRule(): Promise<HidingRule> {
    const place = (await isCollaboratorWorktree(this.folder)) ? 'guest_worktree' : 'chat_worktree';
    return (path, isIgnored) => isHiddenFromCollaborator(path, place, isIgnored);
  }

  /** Before a change. Answers what the agent has to know of a new place; empty where it stays. */
  async prepare(
    signal: AbortSignal,
    progress: (text: string) => void,
    guest: TurnCollaborator | null,
  ): Promise<string> {
    if (this.#preparing) {
      await this.#preparing;
      return '';
    }
    this.#preparing = this.#findPlace(signal, progress, guest);
    try {
      return await this.#preparing;
    } catch (error) {
      this.#preparing = null;
      throw error;
    }
  }

  async #findPlace(
    signal: AbortSignal,
    progress: (text: string) => void,
    guest: TurnCollaborator | null,
  ): Promise<string> {
    const since = Date.now();
    const waiting = setTimeout(() => progress(LONG_WAIT), LONG_WAIT_MS);
    try {
      for (;;) {
        const answer = await this.#ask(signal, guest);
        if ('binding' in answer) return await this.#moveTo(answer, guest);
        if (Date.now() - since >= answer.patienceMs) {
          throw new ToolRefusal(`Nothing was changed: ${answer.refusal}`);
        }
        await sleep(PAUSE_MS, undefined, { signal });
      }
    } finally {
      clearTimeout(waiting);
    }
  }

  async #ask(signal: AbortSignal, guest: TurnCollaborator | null): Promise<Answer> {
    try {
      const { response } = await this.requests.json({
        method: 'POST',
        path: `/chat/conversations/${encodeURIComponent(this.conversationId)}/host-operations/execute`,
        body: {
          action_id: crypto.randomUUID(),
          operation_name: 'project.ensure_coding_worktree',
          // The desktop hears its own user ask: this says for whom.
          payload: guest ? { turnAuthorId: guest.id } : {},
        },
        timeoutMs: ANSWER_WITHIN_MS,
        signal,
      });
      return readAnswer(response);
    } catch (error) {
      if (!(error instanceof CloudUnreachable)) throw error;
      return { refusal: error.message, patienceMs: PATIENCE_MS };
    }
  }

  async #moveTo(
    { binding, note }: Extract<Answer, { binding: Binding }>,
    guest: TurnCollaborator | null,
  ): Promise<string> {
    const folder = await this.paths.find(binding.folder);
    if (!folder) throw new ToolRefusal('Nothing was changed: this chat’s folder is not trusted.');
    const isNew = folder !== this.folder;
    const left = this.isOwn && this.folder !== this.project ? this.folder : null;
    const lost = left && findCheckoutProblem(left, true) ? left : this.lost;
    this.binding = { ...binding, folder };
    this.isOwn = true;
    this.lost = null;
    if (!isNew) return takeRepairNoteForAgent(folder);
    const fresh = left ? FRESH_PLACE : guest ? GUEST_PLACE : NEW_PLACE;
    const place = lost ? (lost === folder ? RESTORED_PLACE : placeAfterLoss(lost)) : fresh;
    const news = [place, note].filter(Boolean).join(' ');
    for (const other of this.places) {
      if (other.conversationId === this.conversationId) {
        other.#moved = { binding: this.binding, news };
      }
    }
    return news;
  }
}
