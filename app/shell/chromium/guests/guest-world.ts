import { randomUUID } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import type { ChannelTable } from '../../channel-table';
import type { GuestContents } from '../../contents';
import {
  GUEST_RECEIVER,
  type GuestNotice,
  type GuestOrder,
  type SynchronousAnswer,
} from '../../guest-frames';
import type { ProtocolSession } from '../protocol-session';
import { PAGE_CLIPBOARD } from './page-clipboard';
import { PAGE_RECORDING } from './page-recording';

/** The way out of the guest script's world; the first script takes it away. */
const BINDING = '__shellBinding';

export const worldName = (world: number) => `world-${world}`;

export interface GuestWorldOptions {
  guest: GuestContents;
  channels: ChannelTable;
  /** The scripts' world, and their texts in the order in which they run. */
  world: number;
  scripts: string[];
  onNotice: (notice: GuestNotice) => void;
}

/** The scripts that surround a guest's page, and the messages to and from them. */
export class GuestWorld {
  /** Marks our own questions; the page doesn't know it and cannot ask in our name. */
  private readonly secret = `${randomUUID()} `;
  private context: number | null = null;

  constructor(
    private readonly page: ProtocolSession,
    private readonly options: GuestWorldOptions,
  ) {
    page.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId } = context.auxData as { frameId: string };
      if (context.name === worldName(options.world) && frameId === page.targetId) {
        this.context = context.id;
      }
    });
    page.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (executionContextId === this.context) this.context = null;
    });
    page.on('Runtime.executionContextsCleared', () => {
      this.context = null;
    });
    page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING && executionContextId === this.context) this.receive(payload);
    });
  }

  get isReady(): boolean {
    return this.context !== null;
  }

  async install(): Promise<void> {
    const world = worldName(this.options.world);
    await Promise.all([
      this.page.send('Runtime.addBinding', { name: BINDING, executionContextName: world }),
      this.page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: this.wrapScripts(),
        worldName: world,
      }),
      this.page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: PAGE_CLIPBOARD + PAGE_RECORDING,
      }),
    ]);
  }

  /** Settles when the order is carried out, or cannot be. */
  async order(order: GuestOrder): Promise<void> {
    if (this.context === null) return;
    await this.page
      .send('Runtime.evaluate', {
        contextId: this.context,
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
        onNotice(notice);
      }
    } catch {
      channels.complain('Refused a malformed message of a guest.');
    }
  }

  /** One function around all scripts; embedded frames get nothing. */
  private wrapScripts(): string {
    const parts = this.options.scripts.map(
      (script) => `try {\n${script}\n} catch (error) { console.error(error); }`,
    );
    return `(() => {
  const send = globalThis.${BINDING};
  delete globalThis.${BINDING};
  if (!send || window !== window.top) return;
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
