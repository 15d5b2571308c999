import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { Unsubscribe } from '../../events';

/** The maximum number of pictures that the window has received but not drawn yet. */
const MOST_UNDRAWN = 3;
/** How long a page must stay unchanged before it is sent as PNG instead of JPEG. */
const REST_MS = 300;
/** A lossless picture with more Base64 characters than this is too large for a smooth animation. */
const SLOW_LENGTH = 600_000;
/**
 * After this many large screenshots in a row, the page is sent as JPEG instead of PNG, because JPEG files are smaller.
 */
const SLOW_FRAMES = 3;
const MOTION_MS = 300;

type Format = 'jpeg' | 'png';

/** The live picture of a page. It is lossless, except during animations, which need a faster format. */
export class GuestScreencast {
  private format: Format | null = null;
  private newest: string | null = null;
  private undrawn = 0;
  private lastFrameAt = 0;
  private slowFrames = 0;
  private restTimer: NodeJS.Timeout | undefined;
  private readonly unsubscribe: Unsubscribe;

  constructor(
    private readonly page: ProtocolSession,
    private readonly show: (picture: Buffer) => void,
  ) {
    this.unsubscribe = page.on('Page.screencastFrame', ({ data, sessionId }) => {
      page.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
      this.receive(data);
    });
  }

  start(): void {
    if (!this.format) this.record('png');
  }

  stop(): void {
    clearTimeout(this.restTimer);
    if (!this.format) return;
    this.format = null;
    this.page.send('Page.stopScreencast').catch(() => {});
  }

  /** Must be called each time the window has drawn a frame. Otherwise, the window soon stops receiving frames. */
  drawn(): void {
    this.undrawn = Math.max(0, this.undrawn - 1);
    this.send();
  }

  end(): void {
    this.stop();
    this.unsubscribe();
  }

  private record(format: Format): void {
    if (this.format) this.page.send('Page.stopScreencast').catch(() => {});
    this.format = format;
    this.slowFrames = 0;
    this.page.send('Page.startScreencast', { format, quality: 85 }).catch(() => {});
  }

  private receive(data: string): void {
    if (!this.format) return;
    this.newest = data;
    this.send();

    const now = performance.now();
    const isSlow = data.length > SLOW_LENGTH && now - this.lastFrameAt < MOTION_MS;
    this.slowFrames = isSlow ? this.slowFrames + 1 : 0;
    this.lastFrameAt = now;
    clearTimeout(this.restTimer);
    if (this.format === 'jpeg') {
      this.restTimer = setTimeout(() => this.record('png'), REST_MS).unref();
    } else if (this.slowFrames >= SLOW_FRAMES) {
      this.record('jpeg');
    }
  }

  private send(): void {
    if (!this.newest || this.undrawn >= MOST_UNDRAWN) return;
    this.undrawn++;
    this.show(Buffer.from(this.newest, 'base64'));
    this.newest = null;
  }
}
