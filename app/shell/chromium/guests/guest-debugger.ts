/*
 * Opens a flat protocol session of its own to a page and re-emits that session's events, and those
 * of its child sessions, as 'message'. Attaching stores one record with everything needed for the
 * teardown, and sending and detaching read the session from it. Every ending, requested or not,
 * goes through the same private method, which clears the record, drops the subscriptions and emits
 * 'detached' with a reason.
 */
import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { DebuggerEvents, GuestDebugger } from '../../contents';
import { Emitter } from '../../emitter';
import type { Unsubscribe } from '../../events';

interface Attachment {
  page: ProtocolSession;
  sessionId: string;
  /** The event subscriptions of the session and its child sessions, by session id. */
  subscriptions: Map<string, Unsubscribe>;
  end: Unsubscribe;
}

/**
 * A debugging session with a guest page, for code outside of `app/shell`. It is separate from the session that
 * `app/shell` itself uses, so that enabling or disabling a feature in one session doesn't affect the other.
 */
export class ChromiumDebugger extends Emitter<DebuggerEvents> implements GuestDebugger {
  private attachment: Attachment | null = null;

  constructor(private readonly attached: () => Promise<ProtocolSession>) {
    super();
  }

  isAttached = () => this.attachment !== null;

  async attach(): Promise<void> {
    if (this.attachment) throw new Error('The debugger is already attached.');
    const page = await this.attached();
    const { connection, targetId } = page;
    const { sessionId } = await connection.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    // Both listeners sit on the connection, which other sessions share, so a detach event counts
    // only if it carries this session's id.
    const stopWaiting = [
      connection.on('Target.detachedFromTarget', (event) => {
        if (event.sessionId === sessionId) this.lose('target closed');
      }),
      connection.onClose(() => this.lose('target closed')),
    ];
    this.attachment = {
      page,
      sessionId,
      subscriptions: new Map(),
      end: () => {
        for (const stop of stopWaiting) stop();
      },
    };
    // Must come after the assignment above, because following a session does nothing while there
    // is no attachment.
    this.follow(sessionId, undefined);
  }

  detach(): void {
    const { attachment } = this;
    if (!attachment) return;
    // Runs before the command is sent, so the listener for detach events is already gone and the
    // reason stays 'detached', not 'target closed'.
    this.lose('detached');
    attachment.page.connection
      .send('Target.detachFromTarget', { sessionId: attachment.sessionId })
      .catch(() => {});
  }

  async send(
    method: string,
    params?: Record<string, unknown>,
    childSession?: string,
  ): Promise<Record<string, unknown>> {
    if (!this.attachment) throw new Error('The debugger is not attached.');
    const { page, sessionId } = this.attachment;
    // Without a child session, the command goes to the page's own session.
    const result = await page.connection.sendRaw(method, params, childSession ?? sessionId);
    return result as Record<string, unknown>;
  }

  private lose(reason: string): void {
    const { attachment } = this;
    if (!attachment) return;
    // Cleared first, so a second call returns early and 'detached' is emitted once per attachment.
    this.attachment = null;
    attachment.end();
    for (const unsubscribe of attachment.subscriptions.values()) unsubscribe();
    this.emit('detached', reason);
  }

  private follow(sessionId: string, childSession: string | undefined): void {
    const { attachment } = this;
    if (!attachment) return;
    const { connection } = attachment.page;
    // Follows children recursively. If the page's session is A and its child is B, events of A are
    // emitted with undefined and events of B with 'B'.
    const unsubscribe = connection.onEvery(sessionId, (method, params) => {
      // This is the text 'undefined' for events without a session id; only the two branches below
      // use it.
      const child = String(params.sessionId);
      if (method === 'Target.attachedToTarget') this.follow(child, child);
      if (method === 'Target.detachedFromTarget') {
        attachment.subscriptions.get(child)?.();
        attachment.subscriptions.delete(child);
      }
      this.emit('message', method, params, childSession);
    });
    attachment.subscriptions.set(sessionId, unsubscribe);
  }
}
