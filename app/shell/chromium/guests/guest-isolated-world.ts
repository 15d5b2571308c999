import { randomUUID } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import { KeyedQueue } from '../../../../base/common/keyed-queue';
import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { ChannelTable } from '../../channel-table';
import type { GuestContents } from '../../contents';
import {
  GUEST_RECEIVER,
  type MessageFromGuestScript,
  type MessageToGuestScript,
  type SynchronousAnswer,
} from '../../guest-messages';
import { CLIPBOARD_SCRIPT } from './clipboard-script';
import { EmbeddedFrames } from './embedded-frames';
import { UNSUPPORTED_FEATURES_SCRIPT } from './unsupported-features-script';

/**
 * The name of a global function that sends messages to the main process. The injected scripts move it into a local
 * variable when they start.
 */
const BINDING = '__shellBinding';

export const getIsolatedWorldName = (isolatedWorldId: number): string => `world-${isolatedWorldId}`;

export interface GuestWorldOptions {
  guest: GuestContents;
  channels: ChannelTable;
  /** The number of the isolated world in which `scripts` run. */
  world: number;
  /** The source texts of the scripts, in the order in which they run. */
  scripts: string[];
  /** Called for each new frame that runs in a process of its own. */
  onEmbedded: (session: ProtocolSession) => void;
  onNotice: (notice: MessageFromGuestScript) => void;
}

interface EmbeddedWorld {
  session: ProtocolSession;
  context: number;
  frameId: string;
}

/**
 * Runs the application's scripts in a guest page, and exchanges messages with them. These scripts are isolated from the
 * page's own scripts.
 */
export class GuestIsolatedWorld {
  /**
   * The prefix of synchronous requests, which the shell's scripts send by calling `window.prompt`. The page itself
   * doesn't know this secret, so it can't send such requests.
   */
  private readonly secret = `${randomUUID()} `;
  private context: number | null = null;
  private readonly embeddedPages: EmbeddedFrames;
  /**
   * The frame that contains the input element for which the user is choosing a value. Null if the page itself contains
   * it.
   */
  private choosingFrame: EmbeddedWorld | null = null;
  /** The frames that are in full-screen mode or have locked the pointer. Null stands for the page itself. */
  private readonly capturingFrames = new Set<EmbeddedWorld | null>();
  private readonly turns = new KeyedQueue();

  constructor(
    private readonly page: ProtocolSession,
    private readonly options: GuestWorldOptions,
  ) {
    this.embeddedPages = new EmbeddedFrames(page, async (session) => {
      this.follow(session);
      options.onEmbedded(session);
      await Promise.all([
        session.send('Page.enable'),
        session.send('Runtime.enable'),
        this.prepare(session),
      ]);
    });
    this.follow(page);
  }

  private follow(session: ProtocolSession): void {
    const { page, options } = this;
    // The isolated script environments of the embedded frames, keyed by execution context ID.
    const embedded = new Map<number, EmbeddedWorld>();
    session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
      const { frameId } = auxData as { frameId: string };
      if (name !== getIsolatedWorldName(options.world)) return;
      if (frameId === page.targetId) this.context = id;
      else embedded.set(id, { session, context: id, frameId });
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      const world = embedded.get(executionContextId);
      if (world) this.capturingFrames.delete(world);
      embedded.delete(executionContextId);
      if (session === page && executionContextId === this.context) this.context = null;
    });
    session.on('Runtime.executionContextsCleared', () => {
      for (const world of embedded.values()) this.capturingFrames.delete(world);
      embedded.clear();
      if (session !== page) return;
      // Forgets all embedded frames, because a new main document has replaced the one that contained them.
      this.capturingFrames.clear();
      this.context = null;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return;
      const world = embedded.get(executionContextId);
      if (world) this.turns.run('', () => this.receiveEmbedded(world, payload)).catch(() => {});
      else if (session === page && executionContextId === this.context) this.receive(payload);
    });
  }

  get isReady(): boolean {
    return this.context !== null;
  }

  install = (): Promise<unknown> =>
    Promise.all([this.prepare(this.page), this.embeddedPages.follow()]);

  private prepare(session: ProtocolSession): Promise<unknown> {
    const world = getIsolatedWorldName(this.options.world);
    return Promise.all([
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: world }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: this.wrapScripts(),
        worldName: world,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: CLIPBOARD_SCRIPT + UNSUPPORTED_FEATURES_SCRIPT,
      }),
    ]);
  }

  /**
   * Sends a command to the script that the application runs inside the guest page, and waits until the script has
   * processed the command. Ignores errors.
   */
  async order(order: MessageToGuestScript): Promise<void> {
    const isChoice = order.kind === 'choose' || order.kind === 'enter';
    await this.sendCommandTo(order, isChoice ? this.choosingFrame : null);
  }

  /** Ends full-screen mode and pointer lock in all frames. Returns false if there was nothing to end. */
  releaseScreenAndPointer(): boolean {
    const holders = [...this.capturingFrames];
    this.capturingFrames.clear();
    for (const holder of holders) void this.sendCommandTo({ kind: 'let-go' }, holder);
    return holders.length > 0;
  }

  private async sendCommandTo(
    order: MessageToGuestScript,
    world: EmbeddedWorld | null,
  ): Promise<void> {
    const { session, context } = world ?? { session: this.page, context: this.context };
    if (context === null) return;
    await session
      .send('Runtime.evaluate', {
        contextId: context,
        expression: `${GUEST_RECEIVER}(${JSON.stringify(JSON.stringify(order))})`,
        userGesture: order.kind === 'fill-clipboard',
      })
      .catch(() => {});
  }

  answerIfScriptRequest({ type, message }: Protocol.Page.JavascriptDialogOpeningEvent): boolean {
    if (type !== 'prompt' || !message.startsWith(this.secret)) return false;
    this.page
      .send('Page.handleJavaScriptDialog', {
        accept: true,
        promptText: JSON.stringify(this.answer(message.slice(this.secret.length))),
      })
      .catch(() => {});
    return true;
  }

  private get sender() {
    const { guest } = this.options;
    return { contents: guest, url: guest.url() };
  }

  private answer(question: string): SynchronousAnswer {
    try {
      const { channel, args } = JSON.parse(question) as { channel: string; args: unknown[] };
      return { value: this.options.channels.synchronous(this.sender, channel, args) };
    } catch (error) {
      return { error: error instanceof Error ? error.message : String(error) };
    }
  }

  private receive(text: string): void {
    const { channels, onNotice } = this.options;
    try {
      const notice = JSON.parse(text) as MessageFromGuestScript;
      if (notice.kind === 'request') {
        const { id, channel, args } = notice;
        channels.request(this.sender, channel, args).then(
          (value) => this.order({ kind: 'answer', id, value }),
          (error: Error) => this.order({ kind: 'failure', id, message: error.message }),
        );
      } else if (notice.kind === 'message') {
        channels.message(this.sender, notice.channel, notice.args);
      } else {
        if ('box' in notice) this.choosingFrame = null;
        if (notice.kind === 'holding') this.followHolder(null, notice.isHolding);
        onNotice(notice);
      }
    } catch {
      channels.warnOnce('Ignored an invalid message from an embedded web page.');
    }
  }

  /** Handles a message from an embedded frame as if the page had sent it, with positions in the page's coordinates. */
  private async receiveEmbedded(world: EmbeddedWorld, text: string): Promise<void> {
    const notice = JSON.parse(text) as MessageFromGuestScript;
    if (notice.kind === 'holding') this.followHolder(world, notice.isHolding);
    if ('box' in notice) {
      const { session, frameId } = world;
      const { x, y } = await this.embeddedPages.getPosition(session, frameId);
      this.choosingFrame = world;
      const { box } = notice;
      if (box) Object.assign(box, { left: box.left + x, top: box.top + y });
    }
    this.options.onNotice(notice);
  }

  private followHolder(world: EmbeddedWorld | null, isHolding: boolean): void {
    if (isHolding) this.capturingFrames.add(world);
    else this.capturingFrames.delete(world);
  }

  private wrapScripts(): string {
    const wrappedScripts = this.options.scripts.map(
      (script, index) =>
        `if (${index === 0} || window === window.top) try {\n${script}\n} catch (error) { console.error(error); }`,
    );
    return `(() => {
  const send = globalThis.${BINDING};
  delete globalThis.${BINDING};
  if (!send) return;
  const prompt = window.prompt.bind(window);
  let shellEndpoint;
  const shellLink = {
    send,
    ask: (text) => prompt(${JSON.stringify(this.secret)} + text),
    provide(endpoint) { shellEndpoint = endpoint; },
  };
${wrappedScripts.join('\n')}
})();`;
  }
}
