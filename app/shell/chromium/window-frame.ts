import type { Protocol } from 'devtools-protocol';
import type { ProtocolConnection } from '../../../base/node/browser-protocol';
import type { PageSizes } from '../page-frames';
import type { Rectangle, WindowOptions } from '../window';
import { fitToScreen } from './fit-to-screen';

type WindowState = NonNullable<Protocol.Browser.Bounds['windowState']>;
type Size = Pick<Rectangle, 'width' | 'height'>;

/** How long a window may have a wrong size while the user still drags its edge. */
const SETTLING_MS = 200;

/** The most that the desktop draws above a window without the browser's knowledge. */
const TITLE_BAR = 32;

/** A scaled screen may round the size of a window and that of its page apart. */
const ROUNDING = 2;

const isSameSize = (one: Size, other: Size) =>
  one.width === other.width && one.height === other.height;

/**
 * Size, place and state of one window. All sizes are the page's: what the desktop draws around it
 * is added on the way to the browser. The browser knows no limits for a window, so a wrong size is
 * put right when it rests.
 */
export class WindowFrame {
  /** The page's, and how much wider and higher its window is. */
  private area: Rectangle & { frameWidth: number; frameHeight: number };
  private minimum: Size;
  /** What the desktop leaves of the screen. */
  private screen: Size = { width: Infinity, height: Infinity };
  /** The size that a window which has just opened should get. */
  private wanted: Size | null = null;
  private canMaximize = true;
  private canFillScreen = true;
  private state: WindowState = 'normal';
  private window: { connection: ProtocolConnection; id: number } | null = null;
  /** The size that the page has told last. */
  private told: Size | null = null;
  /** The size that the page had when its window was given another one, until it tells a new one. */
  private former: Size | null = null;
  /** What the page said of its size before the browser told which window it is in. */
  private early: Partial<PageSizes> | null = null;
  private isPlaced: boolean;
  /** The screen may be smaller than the window, or the one on which it was is gone. */
  private isUnsure: boolean;
  /** The desktop itself has chosen its place. */
  private readonly isNew: boolean;
  /** Once it has the size that its user gets back. */
  private opensMaximized: boolean;
  private settling: NodeJS.Timeout | undefined;

  constructor(
    { width, height, place, parent, minimumWidth = 0, minimumHeight = 0 }: WindowOptions,
    private readonly onChange: (change: 'move' | 'resize') => void,
  ) {
    this.area = { x: 0, y: 0, ...place, width, height, frameWidth: 0, frameHeight: 0 };
    this.isPlaced = Boolean(place);
    this.isUnsure = !parent;
    this.isNew = !place;
    this.opensMaximized = place?.isMaximized === true;
    this.minimum = { width: minimumWidth, height: minimumHeight };
  }

  isMinimized = () => this.state === 'minimized';
  isMaximized = () => this.state === 'maximized';
  isFullScreen = () => this.state === 'fullscreen';

  bounds(): Rectangle {
    const { x, y, width, height } = this.area;
    return { x, y, width, height };
  }

  /** The window has opened, at the size and place of the browser's own choice. */
  async open(
    connection: ProtocolConnection,
    targetId: string,
    parent: Rectangle | undefined,
  ): Promise<void> {
    const { width, height } = this.area;
    this.wanted = { width, height };
    this.early = null;
    this.told = null;
    this.former = null;
    const { windowId, bounds } = await connection.send('Browser.getWindowForTarget', { targetId });
    this.window = { connection, id: windowId };
    this.state = 'normal';
    if (parent) {
      this.area.x = Math.round(parent.x + (parent.width - width) / 2);
      this.area.y = Math.round(parent.y + (parent.height - height) / 2);
    } else if (!this.isPlaced) {
      this.area.x = bounds.left ?? 0;
      this.area.y = bounds.top ?? 0;
    }
    this.isPlaced = true;
    const { x, y } = this.area;
    if (x !== bounds.left || y !== bounds.top) this.order({ left: x, top: y });
    if (width !== bounds.width || height !== bounds.height) this.order({ width, height });
    if (this.early) await this.follow(this.early);
  }

  close(): void {
    this.window = null;
    clearTimeout(this.settling);
  }

  setBounds({ x, y, ...size }: Rectangle): void {
    const least = this.leastSize();
    const width = Math.max(size.width, least.width);
    const height = Math.max(size.height, least.height);
    if (this.wanted) this.wanted = { width, height };
    this.isPlaced = true;
    this.area = { ...this.area, x, y, width, height };
    this.order({ left: x, top: y });
    this.orderSize({ width, height });
  }

  setMinimumSize(width: number, height: number): void {
    this.minimum = { width, height };
    this.settle();
  }

  setMaximizable(maximizable: boolean): void {
    this.canMaximize = maximizable;
    this.settle();
  }

  setFullScreenable(fullScreenable: boolean): void {
    this.canFillScreen = fullScreenable;
    this.settle();
  }

  minimize(): void {
    this.changeState('minimized');
  }

  maximize(): void {
    if (this.canMaximize) this.changeState('maximized');
  }

  restore(): void {
    if (this.isMinimized()) this.changeState('normal');
  }

  setFullScreen(fullScreen: boolean): void {
    if (fullScreen && !this.canFillScreen) return;
    this.changeState(fullScreen ? 'fullscreen' : 'normal');
  }

  /** The page has found a new size, or the pointer came back to it after a move. */
  async follow(found: Partial<PageSizes> = {}): Promise<void> {
    if (!this.window) this.early = found;
    const { screen, ...size } = found;
    if (screen) this.screen = screen;
    const place = await this.readPlace();
    if (!place || this.isMinimized()) return;
    const { area: before } = this;
    const next = { ...before, ...size, x: place.left ?? before.x, y: place.top ?? before.y };
    if (size.width) {
      // What the page itself knows of its window may be older than its own size.
      next.frameWidth = (place.width ?? next.width) - next.width;
      next.frameHeight = (place.height ?? next.height) - next.height;
      this.told = { width: next.width, height: next.height };
      if (this.former && !isSameSize(this.former, next)) this.former = null;
      // A page that hasn't followed its window yet tells its size again.
      if (this.isBehind(next)) return;
    }
    const { wanted } = this;
    this.wanted = null;
    const goal = { x: next.x, y: next.y, ...(wanted ?? next) };
    const aim = wanted && screen ? this.fitted(goal, next, screen) : goal;
    const isMoved = aim.x !== next.x || aim.y !== next.y;
    if (isMoved || !isSameSize(aim, next)) {
      // Only now is it known how much the desktop has drawn around the page.
      this.area = { ...next, x: aim.x, y: aim.y, width: aim.width, height: aim.height };
      this.orderSize(aim, isMoved ? { left: aim.x, top: aim.y } : {});
      if (wanted) this.maximizeAgain();
      return;
    }
    if (wanted) this.maximizeAgain();
    this.area = next;
    if (before.x !== next.x || before.y !== next.y) this.onChange('move');
    if (!isSameSize(before, next)) this.onChange('resize');
    this.settle();
  }

  /** Whether the page still has the size of its window's former one. */
  private isBehind({ frameWidth, frameHeight }: typeof this.area): boolean {
    if (Math.min(frameWidth, frameHeight) < -ROUNDING) return true;
    const { area, former } = this;
    const growth = Math.max(frameWidth - area.frameWidth, frameHeight - area.frameHeight);
    return former !== null && growth > ROUNDING;
  }

  private maximizeAgain(): void {
    if (this.opensMaximized) this.changeState('maximized');
    this.opensMaximized = false;
  }

  /** The screen may be another than the last time. */
  private fitted(
    { x, y, width, height }: Rectangle,
    area: typeof this.area,
    screen: Rectangle,
  ): Rectangle {
    const { frameWidth, frameHeight } = area;
    if (!this.isUnsure) return { x, y, width, height };
    this.isUnsure = false;
    const withFrame = (size: Size) => ({
      width: size.width + frameWidth,
      height: size.height + frameHeight,
    });
    const fit = fitToScreen(
      { x, y, ...withFrame({ width, height }) },
      screen,
      withFrame(this.leastSize(area)),
      this.isNew,
    );
    return { ...fit, width: fit.width - frameWidth, height: fit.height - frameHeight };
  }

  /** A small screen, or one whose letters are large, has less room than the window should have. */
  private leastSize({ frameWidth, frameHeight } = this.area): Size {
    const { minimum, screen } = this;
    return {
      width: Math.min(minimum.width, screen.width - frameWidth),
      height: Math.min(minimum.height, screen.height - TITLE_BAR - frameHeight),
    };
  }

  private async readPlace(): Promise<Protocol.Browser.Bounds | null> {
    const { window } = this;
    if (!window) return null;
    try {
      const { bounds } = await window.connection.send('Browser.getWindowBounds', {
        windowId: window.id,
      });
      if (this.window !== window) return null;
      this.state = bounds.windowState ?? 'normal';
      return bounds;
    } catch {
      // The window went meanwhile.
      return null;
    }
  }

  private settle(): void {
    clearTimeout(this.settling);
    this.settling = setTimeout(() => {
      const { state, area } = this;
      const isForbidden =
        (state === 'maximized' && !this.canMaximize) ||
        (state === 'fullscreen' && !this.canFillScreen);
      if (isForbidden) this.changeState('normal');
      if (state !== 'normal') return;
      const least = this.leastSize();
      const size = {
        width: Math.max(area.width, least.width),
        height: Math.max(area.height, least.height),
      };
      if (!isSameSize(size, area)) this.orderSize(size);
    }, SETTLING_MS).unref();
  }

  private changeState(state: WindowState): void {
    this.state = state;
    this.order({ windowState: state });
  }

  private orderSize({ width, height }: Size, place: Protocol.Browser.Bounds = {}): void {
    const { frameWidth, frameHeight } = this.area;
    this.former = this.told && !isSameSize(this.told, { width, height }) ? this.told : null;
    this.order({ ...place, width: width + frameWidth, height: height + frameHeight });
  }

  private order(bounds: Protocol.Browser.Bounds): void {
    const { window } = this;
    window?.connection
      .send('Browser.setWindowBounds', { windowId: window.id, bounds })
      .catch((error) => {
        if (this.window === window) console.warn('[shell] The window kept its place:', error);
      });
  }
}
