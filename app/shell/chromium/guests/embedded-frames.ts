import { ProtocolSession } from '../../../../base/node/browser-session';

/**
 * The embedded frames of a page that run in processes of their own, because they show other sites. Each frame has a
 * debugging session of its own.
 */
export class EmbeddedFrames {
  private readonly parents = new Map<string, ProtocolSession>();

  /**
   * Calls `prepare` for each new frame, and delays the loading of its document until the returned promise has settled.
   */
  constructor(
    private readonly page: ProtocolSession,
    private readonly prepare: (session: ProtocolSession) => Promise<unknown>,
  ) {}

  follow = async (parent = this.page): Promise<void> => {
    parent.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = new ProtocolSession(parent.connection, sessionId, targetInfo.targetId);
      if (targetInfo.type !== 'iframe') {
        resume(session);
        return;
      }
      this.parents.set(session.targetId, parent);
      void this.welcome(session);
    });
    parent.on('Target.detachedFromTarget', ({ targetId = '' }) => this.parents.delete(targetId));
    await parent.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // Also attaches to workers. Otherwise, they would stay paused forever, because the browser pauses every new
      // target.
      filter: [{ type: 'iframe' }, { type: 'worker' }, { type: 'worklet' }],
    });
  };

  /** Returns the position of a frame's document in the coordinates of the page. */
  async getPosition(session: ProtocolSession, frameId: string): Promise<{ x: number; y: number }> {
    if (frameId === this.page.targetId) return { x: 0, y: 0 };
    const owner = frameId === session.targetId ? (this.parents.get(frameId) ?? session) : session;
    const { backendNodeId } = await owner.send('DOM.getFrameOwner', { frameId });
    const { model } = await owner.send('DOM.getBoxModel', { backendNodeId });
    const [x = 0, y = 0] = model.content;
    const outer = await this.getPosition(owner, owner.targetId);
    return { x: outer.x + x, y: outer.y + y };
  }

  private async welcome(session: ProtocolSession): Promise<void> {
    // The browser pauses each new frame, so resume it even if one of these steps has failed.
    await Promise.allSettled([this.follow(session), this.prepare(session)]);
    resume(session);
  }
}

function resume(session: ProtocolSession): void {
  session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
}
