/*
 * Asks the desktop, by way of the cloud, which folder a conversation may write to, and keeps the
 * answer for later calls. `prepare` shares one request among its callers; behind it, a loop asks,
 * turns each reply into a folder or a refusal, and tries again after refusals that may pass. A
 * folder is adopted only once the permitted paths have found it, so a failure leaves the previous
 * binding in place.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { HostActionResponse } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import { ToolRefusal } from '../tools/contained-path';
import type { ProjectPaths } from '../tools/project-paths';

/** Longer than the desktop may take for it. */
const ANSWER_WITHIN_MS = 200_000;
const PATIENCE_MS = 60_000;
const PAUSE_MS = 1000;
/** The desktop is about to know it. */
const UNCONFIRMED = 'Conversation checkout binding could not be confirmed.';

const NEW_PLACE = `This chat now works in a worktree of its own, which has the project's files and its uncommitted changes. What git ignores did not come along, such as installed packages and .env files: install or create what your commands need.`;

interface Binding {
  folder: string;
  project: string;
}

type Answer = { binding: Binding } | { refusal: string; mayChange: boolean };

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * A worktree path takes precedence over the resolved project path, and an empty or non-string
 * value counts as absent. A result with neither path is a final refusal.
 */
function readAnswer(response: unknown): Answer {
  const { outcome } = HostActionResponse.fromJSON(response);
  if (outcome?.$case === 'result') {
    const { git } = outcome.result as { git?: Record<string, unknown> };
    const folder = textOf(git?.worktree_path) || textOf(git?.resolved_project_path);
    if (folder) return { binding: { folder, project: textOf(git?.repo_root) || folder } };
  }
  if (outcome?.$case !== 'error') {
    return { refusal: 'The desktop did not say where this chat works.', mayChange: false };
  }
  const { message, retryable } = outcome.error;
  return { refusal: message, mayChange: retryable || message === UNCONFIRMED };
}

/**
 * Where a conversation's agent works. Until its first change it may look at the project's own folder;
 * then the desktop says where it writes, so that chats of one project don't get into each other's way.
 */
export class WorkingPlace {
  #preparing: Promise<string> | null = null;

  constructor(
    private readonly conversationId: string,
    private binding: Binding,
    private readonly requests: CloudRequests,
    private readonly paths: ProjectPaths,
  ) {}

  get folder(): string {
    return this.binding.folder;
  }

  /** The repository's own checkout, whichever worktree this is. */
  get project(): string {
    return this.binding.project;
  }

  /** Before a change. Answers what the agent has to know of a new place; empty where it stays. */
  async prepare(signal: AbortSignal, progress: (text: string) => void): Promise<string> {
    // The promise stays set after a success, so later calls return an empty string without asking
    // again. Callers that join a running request get the empty string too, so only the first one
    // receives the news.
    if (this.#preparing) {
      await this.#preparing;
      return '';
    }
    this.#preparing = this.#findPlace(signal, progress);
    try {
      return await this.#preparing;
    } catch (error) {
      // Clearing the failed promise lets the next call ask again instead of getting the same
      // rejection.
      this.#preparing = null;
      throw error;
    }
  }

  async #findPlace(signal: AbortSignal, progress: (text: string) => void): Promise<string> {
    const until = Date.now() + PATIENCE_MS;
    for (;;) {
      const answer = await this.#ask(signal);
      if ('binding' in answer) return await this.#moveTo(answer.binding);
      // The time limit is checked only after an answer. A request sent after 59 s that brings a
      // folder at 70 s still succeeds, but a retryable refusal at that point ends the loop.
      if (!answer.mayChange || Date.now() >= until) {
        throw new ToolRefusal(`Nothing was changed: ${answer.refusal}`);
      }
      progress('Preparing a worktree');
      await sleep(PAUSE_MS, undefined, { signal });
    }
  }

  async #ask(signal: AbortSignal): Promise<Answer> {
    try {
      const { response } = await this.requests.json({
        method: 'POST',
        path: `/chat/conversations/${encodeURIComponent(this.conversationId)}/host-operations/execute`,
        body: {
          action_id: crypto.randomUUID(),
          operation_name: 'project.ensure_coding_worktree',
          payload: {},
        },
        timeoutMs: ANSWER_WITHIN_MS,
        signal,
      });
      return readAnswer(response);
    } catch (error) {
      // Only an unreachable cloud is worth another attempt here; other errors, such as an abort,
      // leave the loop at once.
      if (!(error instanceof CloudUnreachable)) throw error;
      return { refusal: error.message, mayChange: true };
    }
  }

  async #moveTo(binding: Binding): Promise<string> {
    const folder = await this.paths.find(binding.folder);
    if (!folder) throw new ToolRefusal('Nothing was changed: this chat’s folder is not trusted.');
    // This must be compared before the binding is replaced, because `folder` reads the current
    // binding.
    const isNew = folder !== this.folder;
    this.binding = { ...binding, folder };
    return isNew ? NEW_PLACE : '';
  }
}
