import type { Protocol } from 'devtools-protocol';
import type { ProtocolConnection } from '../../../base/node/browser-protocol';
import type { PageSizes } from '../page-messages';
import type { Rectangle, WindowOptions } from '../window';
import { fitToScreen } from './fit-to-screen';

type WindowState = NonNullable<Protocol.Browser.Bounds['windowState']>;
type Size = Pick<Rectangle, 'width' | 'height'>;

/** How long a window must keep a wrong size before it is corrected, because the user may still be dragging its edge. */
const SETTLING_MS = 200;

/** The maximum height of a title bar that the desktop draws above a window without the browser's knowledge. */
const TITLE_BAR = 32;

/** How much the sizes of a window and of its page may differ because of rounding on a scaled screen. */
const ROUNDING = 2;

const isSameSize = (first: Size, second: Size) =>
  first.width === second.width && first.height === second.height;

/**
 * Controls the size, position and state of one window. All sizes are those of the page. The size of the frame around it
 * is added when a size is sent to the browser. Browsers don't support a minimum size for windows, so this class
 * enlarges a window that is too small as soon as the user has stopped resizing it.
 */
export class WindowFrame {
  /**
   * The window's position and the size of its page. `frameWidth` and `frameHeight` state by how much the whole window
   * is larger than the page.
   */
  private area: Rectangle & { frameWidth: number; frameHeight: number };
  private minimum: Size;
  /** The part of the screen that windows can use. */
  private screen: Size = { width: Infinity, height: Infinity };
  /** The size to give to a new window. Null once the window has this size. */
  private initialSize: Size | null = null;
  private canMaximize = true;
  private canFillScreen = true;
  private state: WindowState = 'normal';
  private window: { connection: ProtocolConnection; id: number } | null = null;
  /** The last size that the page has reported. */
  private reportedSize: Size | null = null;
  /** The size that the page had before its window was resized. Null once the page has reported its new size. */
  private previousSize: Size | null = null;
  /** The sizes that the page reported before the window's id was known. They are applied when the window opens. */
  private earlySizes: Partial<PageSizes> | null = null;
  private isPlaced: boolean;
  /** Whether the window's size must still be adapted to its screen, which may be smaller. */
  private needsFitting: boolean;
  /** Whether the window has no saved position, so that the desktop chooses one. */
  private readonly isNew: boolean;
  /** Whether to maximize the window after opening it at its normal size, so that the user can restore that size. */
  private opensMaximized: boolean;
  private settling: NodeJS.Timeout | undefined;

  constructor(
    { width, height, place, parent, minimumWidth = 0, minimumHeight = 0 }: WindowOptions,
    private readonly onChange: (change: 'move' | 'resize') => void,
  ) {
    this.area = { x: 0, y: 0, ...place, width, height, frameWidth: 0, frameHeight: 0 };
    this.isPlaced = Boolean(place);
    this.needsFitting = !parent;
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

  /** Takes control of a window that the browser has just opened, and gives it the right position and size. */
  async open(
    connection: ProtocolConnection,
    targetId: string,
    parent: Rectangle | undefined,
  ): Promise<void> {
    const { width, height } = this.area;
    this.initialSize = { width, height };
    this.earlySizes = null;
    this.reportedSize = null;
    this.previousSize = null;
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
    if (this.earlySizes) await this.follow(this.earlySizes);
  }

  close(): void {
    this.window = null;
    clearTimeout(this.settling);
  }

  setBounds({ x, y, ...size }: Rectangle): void {
    const least = this.leastSize();
    const width = Math.max(size.width, least.width);
    const height = Math.max(size.height, least.height);
    if (this.initialSize) this.initialSize = { width, height };
    this.isPlaced = true;
    this.area = { ...this.area, x, y, width, height };
    this.order({ left: x, top: y });
    this.sendSize({ width, height });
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

  async follow(reportedSizes: Partial<PageSizes> = {}): Promise<void> {
    if (!this.window) this.earlySizes = reportedSizes;
    const { screen, ...size } = reportedSizes;
    if (screen) this.screen = screen;
    const windowBounds = await this.readPlace();
    if (!windowBounds || this.isMinimized()) return;
    const { area: before } = this;
    const next = {
      ...before,
      ...size,
      x: windowBounds.left ?? before.x,
      y: windowBounds.top ?? before.y,
    };
    if (size.width) {
      next.frameWidth = (windowBounds.width ?? next.width) - next.width;
      next.frameHeight = (windowBounds.height ?? next.height) - next.height;
      this.reportedSize = { width: next.width, height: next.height };
      if (this.previousSize && !isSameSize(this.previousSize, next)) this.previousSize = null;
      // Ignores sizes that the page reported before it adapted to the window's new size. It will report its new size
      // later.
      if (this.isPageOutdated(next)) return;
    }
    const { initialSize } = this;
    this.initialSize = null;
    const requested = { x: next.x, y: next.y, ...(initialSize ?? next) };
    const fitOnce = initialSize && screen ? this.fitted(requested, next, screen) : requested;
    const isMoved = fitOnce.x !== next.x || fitOnce.y !== next.y;
    if (isMoved || !isSameSize(fitOnce, next)) {
      // Corrects the position and size, which were calculated before the size of the window's frame was known.
      this.area = {
        ...next,
        x: fitOnce.x,
        y: fitOnce.y,
        width: fitOnce.width,
        height: fitOnce.height,
      };
      this.sendSize(fitOnce, isMoved ? { left: fitOnce.x, top: fitOnce.y } : {});
      if (initialSize) this.maximizeAgain();
      return;
    }
    if (initialSize) this.maximizeAgain();
    this.area = next;
    if (before.x !== next.x || before.y !== next.y) this.onChange('move');
    if (!isSameSize(before, next)) this.onChange('resize');
    this.settle();
  }

  private isPageOutdated({ frameWidth, frameHeight }: typeof this.area): boolean {
    if (Math.min(frameWidth, frameHeight) < -ROUNDING) return true;
    const { area, previousSize: former } = this;
    const growth = Math.max(frameWidth - area.frameWidth, frameHeight - area.frameHeight);
    return former !== null && growth > ROUNDING;
  }

  private maximizeAgain(): void {
    if (this.opensMaximized) this.changeState('maximized');
    this.opensMaximized = false;
  }

  /**
   * Adjusts the bounds to the screen, which may have changed since the last run. Only the first call does this, and
   * later ones return the bounds unchanged.
   */
  private fitted(
    { x, y, width, height }: Rectangle,
    area: typeof this.area,
    screen: Rectangle,
  ): Rectangle {
    const { frameWidth, frameHeight } = area;
    if (!this.needsFitting) return { x, y, width, height };
    this.needsFitting = false;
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
      // The request failed because the window has been closed in the meantime, so there is no result.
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
      if (!isSameSize(size, area)) this.sendSize(size);
    }, SETTLING_MS).unref();
  }

  private changeState(state: WindowState): void {
    this.state = state;
    this.order({ windowState: state });
  }

  private sendSize({ width, height }: Size, position: Protocol.Browser.Bounds = {}): void {
    const { frameWidth, frameHeight } = this.area;
    this.previousSize =
      this.reportedSize && !isSameSize(this.reportedSize, { width, height })
        ? this.reportedSize
        : null;
    this.order({ ...position, width: width + frameWidth, height: height + frameHeight });
  }

  private order(bounds: Protocol.Browser.Bounds): void {
    const { window } = this;
    window?.connection
      .send('Browser.setWindowBounds', { windowId: window.id, bounds })
      .catch((error) => {
        if (this.window === window)
          console.warn('[shell] Could not move or resize the window:', error);
      });
  }
}
