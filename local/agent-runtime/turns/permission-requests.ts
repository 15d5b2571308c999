import { askUnlessParticipantLeavesChat } from '../../../base/common/ask-while-participating';
import { getPermissionMode } from '../../../base/common/collaborator-permissions';
import type { PermissionMode } from '../../runtime-link';
import type { EventStream, RuntimeEventRecord } from '../event-stream';
import type { PermissionRequestDetails } from '../tools/agent-tool';
import type { FileDiff } from '../tools/changed-files';
import { needsPermission, type ToolCallAccessLevel } from './permission-rules';
import type { PromptAuthor } from './turn-collaborator';

export interface PermissionQuestion {
  conversationId: string;
  projectPath: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  /** The action for which the agent needs permission, such as "Write". */
  description: string;
  target: string;
  /** The command line, or an empty string if the agent doesn't want to run a command. */
  command: string;
  reach: ToolCallAccessLevel;
  /**
   * What a permanent permission would cover: exactly this command, or a kind of change. Empty if the user can only
   * allow the single call.
   */
  subject: string;
  reason: string;
  /** The collaborator for whom the agent works, or null for the user's own prompts. */
  guest: PromptAuthor | null;
  /** The title of the subagent's task, if a subagent asks for permission. */
  delegatedTitle?: string;
  /** Returns the change of a file for which permission is needed. Called only if the user has to be asked. */
  findChange?(): Promise<FileDiff>;
  /** Returns the details of the permission request that take time to find. Called only if the user has to be asked. */
  findDetails?(): Promise<PermissionRequestDetails>;
}

/** The user's answer to a permission request. If `site` is set, the tool may use only pages of this site. */
export type PermissionAnswer =
  { allowed: true; site?: string } | { allowed: false; reason: string };

interface OpenQuestion {
  question: PermissionQuestion;
  event: RuntimeEventRecord;
  countsOnce: boolean;
  settle(answer: PermissionAnswer): void;
}

const HAS_LEFT: PermissionAnswer = { allowed: false, reason: 'left' };

const SCOPES = [
  { grantScope: 'once', label: 'Allow once' },
  { grantScope: 'thread', label: 'Allow in this chat' },
  { grantScope: 'project', label: 'Allow in this project' },
] as const;

type GrantScope = (typeof SCOPES)[number]['grantScope'];

/**
 * Returns the scopes that the user can choose for a permission. If the agent works for a collaborator who has left the
 * chat, the user can allow only a single call. A permanent permission would apply again if the collaborator rejoined
 * the chat.
 */
const getAvailableScopes = ({ subject, guest }: PermissionQuestion) =>
  SCOPES.filter(({ grantScope }) => grantScope === 'once' || (subject !== '' && !guest?.hadLeft));

/**
 * Returns the key under which a permanent permission is stored. A permission for one collaborator doesn't apply to
 * others.
 */
function grantKey(scope: GrantScope, question: PermissionQuestion) {
  const { conversationId, projectPath, subject, guest } = question;
  const scopeId = scope === 'thread' ? conversationId : projectPath;
  return JSON.stringify([guest?.id ?? null, scope, scopeId, subject]);
}

const guestIn = (grant: string): string | null => JSON.parse(grant)[0];

function describeChange({ patch, additions, deletions }: FileDiff): {
  patch: string;
  reason: string;
} {
  if (patch) return { patch, reason: '' };
  const isText = additions + deletions > 0;
  const reason = isText
    ? `This change is too large to be shown: ${additions} lines added, ${deletions} removed.`
    : 'This change cannot be shown as text.';
  return { patch: '', reason };
}

/**
 * Asks the user for permission through the desktop application. If the user allows an action for the whole chat or
 * project, remembers this until the process ends.
 */
export class PermissionRequests {
  readonly #events: EventStream;
  readonly #open = new Map<string, OpenQuestion>();
  /** The permanent permissions, each with the sequence number of the decision that granted it. */
  readonly #grants = new Map<string, number>();
  readonly #modes = new Map<string, PermissionMode>();
  readonly #modeChanges = new Map<string, number>();
  #decisions = 0;

  constructor(events: EventStream) {
    this.#events = events;
  }

  listOpenQuestions(): RuntimeEventRecord[] {
    return [...this.#open.values()].map(({ event }) => event);
  }

  /**
   * Sets the permission mode that the user has chosen. This revokes the conversation's permanent permissions, even if
   * the mode stays the same.
   */
  chooseMode(conversationId: string, mode: PermissionMode): void {
    this.#modeChanges.set(conversationId, ++this.#decisions);
    this.setMode(conversationId, mode);
  }

  /**
   * Sets the permission mode. Also allows the open permission requests that the new mode makes unnecessary, except for
   * those of collaborators.
   */
  setMode(conversationId: string, mode: PermissionMode): void {
    const previousMode = this.#modes.get(conversationId);
    this.#modes.set(conversationId, mode);
    if (previousMode && previousMode !== mode)
      this.#modeChanges.set(conversationId, ++this.#decisions);
    for (const [requestId, { question }] of this.#open) {
      const isOwn = question.conversationId === conversationId && !question.guest;
      if (isOwn && !needsPermission(mode, question.reach)) {
        this.#settle(requestId, { allowed: true });
      }
    }
  }

  getMode(conversationId: string): PermissionMode {
    return this.#modes.get(conversationId) ?? 'ask_first';
  }

  forgetGuest = (userId: string): void => this.#forget((id) => id === userId);

  forgetGuests = (): void => this.#forget((id) => id !== null);

  #forget(isMeant: (guestId: string | null) => boolean): void {
    for (const grant of this.#grants.keys())
      if (isMeant(guestIn(grant))) this.#grants.delete(grant);
    for (const open of this.#open.values()) {
      if (isMeant(open.question.guest?.id ?? null)) open.countsOnce = true;
    }
  }

  async ask(question: PermissionQuestion, signal: AbortSignal): Promise<PermissionAnswer> {
    if (!this.#mustAsk(question)) return { allowed: true };
    if (!question.findDetails) return await this.#askWhole(question, signal);
    const { details, view, site } = await question.findDetails();
    const target = [question.target, ...details].join('\n');
    const whole = { ...question, ...view, target };
    const answer = await this.#askWhole(whole, signal);
    return answer.allowed && site !== undefined ? { ...answer, site } : answer;
  }

  #mustAsk(question: PermissionQuestion): boolean {
    const isForGuest = question.guest !== null;
    const mode = getPermissionMode(isForGuest, this.getMode(question.conversationId));
    return needsPermission(mode, question.reach, isForGuest) && !this.#isGranted(question);
  }

  async #askWhole(question: PermissionQuestion, signal: AbortSignal): Promise<PermissionAnswer> {
    if (!this.#mustAsk(question)) return { allowed: true };
    const { guest } = question;
    const change = question.findChange && describeChange(await question.findChange());
    if (!guest) return await this.#ask(question, { ...change }, signal);
    const askedBy = await guest.findName(signal);
    if (!askedBy) return HAS_LEFT;
    const takesPart = async () => (await guest.findName(signal)) !== null;
    try {
      return await askUnlessParticipantLeavesChat(takesPart, signal, (until) =>
        this.#ask(question, { ...change, askedBy }, until),
      );
    } catch {
      signal.throwIfAborted();
      return HAS_LEFT;
    }
  }

  async #ask(
    question: PermissionQuestion,
    more: { askedBy?: string; patch?: string; reason?: string },
    signal: AbortSignal,
  ): Promise<PermissionAnswer> {
    signal.throwIfAborted();
    const requestId = crypto.randomUUID();
    const risk = question.reach === 'anywhere' ? 'high' : 'medium';
    const event: RuntimeEventRecord = {
      type: 'sidecar.permission_request',
      requestId,
      toolName: question.toolName,
      toolInput: question.toolInput,
      description: question.description,
      target: question.target,
      command: question.command,
      projectPath: question.projectPath,
      conversationId: question.conversationId,
      risk,
      ...(question.delegatedTitle && { delegatedTitle: question.delegatedTitle }),
      ...more,
      reason: [question.reason, more.reason].filter(Boolean).join(' '),
      choices: getAvailableScopes(question).map(({ grantScope, label }, index) => ({
        choiceId: `allow_${grantScope}`,
        label,
        behavior: 'allow',
        grantScope,
        pattern: question.subject,
        risk,
        isDefault: index === 0,
      })),
    };
    return await new Promise((resolve, reject) => {
      const abort = () => {
        reject(signal.reason);
        this.#settle(requestId, { allowed: false, reason: 'canceled' });
      };
      signal.addEventListener('abort', abort, { once: true });
      this.#open.set(requestId, {
        question,
        event,
        countsOnce: false,
        settle: (answer) => {
          signal.removeEventListener('abort', abort);
          resolve(answer);
        },
      });
      // Sends the request to the desktop. If none is connected, the request is sent when one connects.
      this.#events.emit(event);
    });
  }

  /** Handles the user's answer to a permission request. Does nothing if the request is no longer open. */
  respond(requestId: string, allowed: boolean, reason: string, choiceId: string): void {
    const openRequest = this.#open.get(requestId);
    if (!openRequest) return;
    const scope = getAvailableScopes(openRequest.question).find(
      ({ grantScope }) => choiceId === `allow_${grantScope}`,
    )?.grantScope;
    if (!allowed || !scope) {
      this.#settle(requestId, { allowed: false, reason });
      return;
    }
    this.#settle(requestId, { allowed: true });
    if (scope === 'once' || openRequest.countsOnce) return;
    this.#grants.set(grantKey(scope, openRequest.question), ++this.#decisions);
    for (const [id, { question, countsOnce }] of this.#open) {
      if (!countsOnce && this.#isGranted(question)) this.#settle(id, { allowed: true });
    }
  }

  #isGranted(question: PermissionQuestion): boolean {
    const since = this.#modeChanges.get(question.conversationId) ?? 0;
    return SCOPES.some(
      ({ grantScope }) => (this.#grants.get(grantKey(grantScope, question)) ?? 0) > since,
    );
  }

  #settle(requestId: string, answer: PermissionAnswer): void {
    const openRequest = this.#open.get(requestId);
    if (!openRequest) return;
    this.#open.delete(requestId);
    const { conversationId } = openRequest.question;
    this.#events.emit({ type: 'sidecar.permission_settled', requestId, conversationId });
    openRequest.settle(answer);
  }
}
