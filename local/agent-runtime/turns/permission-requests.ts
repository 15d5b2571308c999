import type { PermissionMode } from '../../runtime-link';
import type { EventStream, RuntimeEventRecord } from '../event-stream';
import { mustAsk, type Reach } from './permission-rules';

export interface PermissionQuestion {
  conversationId: string;
  projectPath: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  /** What the user reads, such as "Write notes.md". */
  description: string;
  /** The command line, for a command. */
  command: string;
  reach: Reach;
  /** What a lasting answer covers: this very command, or a kind of change. */
  subject: string;
}

export type PermissionAnswer = { allowed: true } | { allowed: false; reason: string };

interface OpenQuestion {
  question: PermissionQuestion;
  event: RuntimeEventRecord;
  settle(answer: PermissionAnswer): void;
}

const SCOPES = [
  { grantScope: 'once', label: 'Allow once' },
  { grantScope: 'thread', label: 'Allow in this chat' },
  { grantScope: 'project', label: 'Allow in this project' },
] as const;

type GrantScope = (typeof SCOPES)[number]['grantScope'];

function grantKey(scope: GrantScope, { conversationId, projectPath, subject }: PermissionQuestion) {
  return JSON.stringify([scope, scope === 'thread' ? conversationId : projectPath, subject]);
}

/** Asks the user through the desktop, and remembers the lasting answers while this process lives. */
export class PermissionRequests {
  readonly #events: EventStream;
  readonly #open = new Map<string, OpenQuestion>();
  readonly #grants = new Set<string>();
  readonly #modes = new Map<string, PermissionMode>();

  constructor(events: EventStream) {
    this.#events = events;
  }

  openEvents(): RuntimeEventRecord[] {
    return [...this.#open.values()].map(({ event }) => event);
  }

  /** A change made while the conversation works also answers what is being asked. */
  setMode(conversationId: string, mode: PermissionMode): void {
    this.#modes.set(conversationId, mode);
    for (const [requestId, { question }] of this.#open) {
      if (question.conversationId === conversationId && !mustAsk(mode, question.reach)) {
        this.#settle(requestId, { allowed: true });
      }
    }
  }

  modeOf(conversationId: string): PermissionMode {
    return this.#modes.get(conversationId) ?? 'ask_first';
  }

  async ask(question: PermissionQuestion, signal: AbortSignal): Promise<PermissionAnswer> {
    if (!mustAsk(this.modeOf(question.conversationId), question.reach)) return { allowed: true };
    if (SCOPES.some(({ grantScope }) => this.#grants.has(grantKey(grantScope, question)))) {
      return { allowed: true };
    }
    signal.throwIfAborted();
    const requestId = crypto.randomUUID();
    const risk = question.reach === 'anywhere' ? 'high' : 'medium';
    const event: RuntimeEventRecord = {
      type: 'sidecar.permission_request',
      requestId,
      toolName: question.toolName,
      toolInput: question.toolInput,
      description: question.description,
      command: question.command,
      projectPath: question.projectPath,
      conversationId: question.conversationId,
      risk,
      reason: '',
      choices: SCOPES.map(({ grantScope, label }, index) => ({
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
        this.#settle(requestId, { allowed: false, reason: 'canceled' });
        reject(signal.reason);
      };
      signal.addEventListener('abort', abort, { once: true });
      this.#open.set(requestId, {
        question,
        event,
        settle: (answer) => {
          signal.removeEventListener('abort', abort);
          resolve(answer);
        },
      });
      // A watcher that comes later is told of every open question anyway.
      this.#events.emit(event);
    });
  }

  /** The user's answer; one for a question that is no longer open changes nothing. */
  respond(requestId: string, allowed: boolean, reason: string, choiceId: string): void {
    const open = this.#open.get(requestId);
    if (!open) return;
    const scope = SCOPES.find(({ grantScope }) => choiceId === `allow_${grantScope}`)?.grantScope;
    if (!allowed || !scope) {
      this.#settle(requestId, { allowed: false, reason });
      return;
    }
    if (scope !== 'once') this.#grants.add(grantKey(scope, open.question));
    this.#settle(requestId, { allowed: true });
  }

  #settle(requestId: string, answer: PermissionAnswer): void {
    const open = this.#open.get(requestId);
    if (!open) return;
    this.#open.delete(requestId);
    const { conversationId } = open.question;
    this.#events.emit({ type: 'sidecar.permission_settled', requestId, conversationId });
    open.settle(answer);
  }
}
