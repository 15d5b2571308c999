import { ProtocolSession } from '../../../../base/node/browser-session';

/** Frames of other sites run in processes of their own: each is a session beside that of the page. */
export class EmbeddedPages {
  /** In whose documents they stand, by their frames. */
  private readonly parents = new Map<string, ProtocolSession>();

  /** `prepare` is done before the frame's document begins. */
  constructor(
    private readonly page: ProtocolSession,
    private readonly prepare: (session: ProtocolSession) => Promise<unknown>,
  ) {}

  follow = async (parent = this.page): Promise<void> => {
    parent.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = new ProtocolSession(parent.connection, sessionId, targetInfo.targetId);
      if (targetInfo.type !== 'iframe') {
        letBegin(session);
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
      // The page's workers wait as well, whether they are asked for here or not.
      filter: [{ type: 'iframe' }, { type: 'worker' }, { type: 'worklet' }],
    });
  };

  /** Where the frame's document begins, in the coordinates of the page. */
  async placeOf(session: ProtocolSession, frameId: string): Promise<{ x: number; y: number }> {
    if (frameId === this.page.targetId) return { x: 0, y: 0 };
    const owner = frameId === session.targetId ? (this.parents.get(frameId) ?? session) : session;
    const { backendNodeId } = await owner.send('DOM.getFrameOwner', { frameId });
    const { model } = await owner.send('DOM.getBoxModel', { backendNodeId });
    const [x = 0, y = 0] = model.content;
    const outer = await this.placeOf(owner, owner.targetId);
    return { x: outer.x + x, y: outer.y + y };
  }

  private async welcome(session: ProtocolSession): Promise<void> {
    // Whatever fails: the frame must not wait for ever.
    await Promise.allSettled([this.follow(session), this.prepare(session)]);
    letBegin(session);
  }
}

function letBegin(session: ProtocolSession): void {
  session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
}
