import { randomUUID } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import { InTurn } from '../../../../base/common/in-turn';
import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { ChannelTable } from '../../channel-table';
import type { GuestContents } from '../../contents';
import {
  GUEST_RECEIVER,
  type GuestNotice,
  type GuestOrder,
  type SynchronousAnswer,
} from '../../guest-frames';
import { EmbeddedPages } from './embedded-pages';
import { PAGE_CLIPBOARD } from './page-clipboard';
import { PAGE_WISHES } from './page-wishes';

/** The way out of the guest script's world; the first script takes it away. */
const BINDING = '__shellBinding';

export const worldName = (world: number) => `world-${world}`;

export interface GuestWorldOptions {
  guest: GuestContents;
  channels: ChannelTable;
  /** The scripts' world, and their texts in the order in which they run. */
  world: number;
  scripts: string[];
  /** A frame in a process of its own has begun. */
  onEmbedded: (session: ProtocolSession) => void;
  onNotice: (notice: GuestNotice) => void;
}

/** The scripts' world in a frame of the page. */
interface EmbeddedWorld {
  session: ProtocolSession;
  context: number;
  frameId: string;
}

/** The scripts that surround a guest's page, and the messages to and from them. */
export class GuestWorld {
  /** Marks our own questions; the page doesn't know it and cannot ask in our name. */
  private readonly secret = `${randomUUID()} `;
  private context: number | null = null;
  private readonly embeddedPages: EmbeddedPages;
  /** The frame whose box the user chooses for; null for one of the page itself. */
  private chooser: EmbeddedWorld | null = null;
  /** Whose documents hold the screen or the pointer; null is the page itself. */
  private readonly holders = new Set<EmbeddedWorld | null>();
  private readonly turns = new InTurn();

  constructor(
    private readonly page: ProtocolSession,
    private readonly options: GuestWorldOptions,
  ) {
    this.embeddedPages = new EmbeddedPages(page, async (session) => {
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
    // Of this session alone: nobody tells of their end when it ends.
    const embedded = new Map<number, EmbeddedWorld>();
    session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
      const { frameId } = auxData as { frameId: string };
      if (name !== worldName(options.world)) return;
      if (frameId === page.targetId) this.context = id;
      else embedded.set(id, { session, context: id, frameId });
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      const world = embedded.get(executionContextId);
      if (world) this.holders.delete(world);
      embedded.delete(executionContextId);
      if (session === page && executionContextId === this.context) this.context = null;
    });
    session.on('Runtime.executionContextsCleared', () => {
      for (const world of embedded.values()) this.holders.delete(world);
      embedded.clear();
      if (session !== page) return;
      // Frames of other sites have gone with the page.
      this.holders.clear();
      this.context = null;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return;
      const world = embedded.get(executionContextId);
      // The frame may go before its place is known.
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
    const world = worldName(this.options.world);
    return Promise.all([
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: world }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: this.wrapScripts(),
        worldName: world,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: PAGE_CLIPBOARD + PAGE_WISHES,
      }),
    ]);
  }

  /** Settles when the order is carried out, or cannot be. */
  async order(order: GuestOrder): Promise<void> {
    const isChoice = order.kind === 'choose' || order.kind === 'enter';
    await this.give(order, isChoice ? this.chooser : null);
  }

  /** Has all documents leave the screen and the pointer to their user. False where none holds them. */
  letGo(): boolean {
    const holders = [...this.holders];
    this.holders.clear();
    for (const holder of holders) void this.give({ kind: 'let-go' }, holder);
    return holders.length > 0;
  }

  private async give(order: GuestOrder, world: EmbeddedWorld | null): Promise<void> {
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

  /** Answers the page's question if it is one of the guest script's; else it is the page's own. */
  answers({ type, message }: Protocol.Page.JavascriptDialogOpeningEvent): boolean {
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
      const notice = JSON.parse(text) as GuestNotice;
      if (notice.kind === 'request') {
        const { id, channel, args } = notice;
        channels.request(this.sender, channel, args).then(
          (value) => this.order({ kind: 'answer', id, value }),
          (error: Error) => this.order({ kind: 'failure', id, message: error.message }),
        );
      } else if (notice.kind === 'message') {
        channels.message(this.sender, notice.channel, notice.args);
      } else {
        if ('box' in notice) this.chooser = null;
        if (notice.kind === 'holding') this.followHolder(null, notice.isHolding);
        onNotice(notice);
      }
    } catch {
      channels.complain('Refused a malformed message of a guest.');
    }
  }

  /** What the user does in a frame is told as if it were the page's, in the page's place. */
  private async receiveEmbedded(world: EmbeddedWorld, text: string): Promise<void> {
    const notice = JSON.parse(text) as GuestNotice;
    if (notice.kind === 'holding') this.followHolder(world, notice.isHolding);
    if ('box' in notice) {
      const { session, frameId } = world;
      const { x, y } = await this.embeddedPages.placeOf(session, frameId);
      this.chooser = world;
      const { box } = notice;
      if (box) Object.assign(box, { left: box.left + x, top: box.top + y });
    }
    this.options.onNotice(notice);
  }

  private followHolder(world: EmbeddedWorld | null, isHolding: boolean): void {
    if (isHolding) this.holders.add(world);
    else this.holders.delete(world);
  }

  /** One function around all scripts; in embedded frames only the shell's own runs. */
  private wrapScripts(): string {
    const parts = this.options.scripts.map(
      (script, place) =>
        `if (${place === 0} || window === window.top) try {\n${script}\n} catch (error) { console.error(error); }`,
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
${parts.join('\n')}
})();`;
  }
}
