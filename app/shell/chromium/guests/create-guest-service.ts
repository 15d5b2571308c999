/*
 * Connects the webview elements and overlay views of application windows to guest pages that run
 * in separate browsers. A window must be passed to `serve` before `addView` accepts it, because
 * `serve` creates the per-window state that both paths share. Each element then opens its own
 * stream, whose messages go to a `GuestDisplay` once an attach or show-view message has chosen a
 * guest. Overlay views send their frames over one further stream per window. Sessions are kept per
 * partition and browsers are shared by all windows of the service.
 */
import { readFile } from 'node:fs/promises';
import type { PageContents, WebviewRequest } from '../../contents';
import type { MessageFromGuestElement, MessageToGuestElement } from '../../guest-messages';
import type { ShellSession } from '../../session';
import type { GuestScript, OverlayView } from '../../window';
import type {
  GuestPageService,
  GuestPageServiceOptions,
  HostPage,
  PageStream,
} from '../guest-service';
import { ChromiumGuest } from './guest';
import { GuestBrowsers } from './guest-browsers';
import { GuestDisplay } from './guest-display';
import { GuestSession } from './guest-session';
import { ChromiumOverlayView } from './overlay-view';

const DEFAULT_WORLD = 0;

interface HostState {
  scripts: Promise<string[]>;
  world: number;
  views: Map<number, ChromiumOverlayView>;
  /**
   * Null until the page opens its "views" stream, and again after that stream closes. Frames that
   * are sent in the meantime are dropped.
   */
  viewsStream: PageStream | null;
}

function readScripts(
  { readPageScript }: GuestPageServiceOptions,
  script: GuestScript | undefined,
): Promise<string[]> {
  const scripts = Promise.all([
    readPageScript('guest'),
    ...(script ? [readFile(script.path, 'utf8')] : []),
  ]);
  // Reading starts before a guest needs the scripts, so a failure could otherwise count as an
  // unhandled rejection. The returned promise still rejects for callers that await it.
  scripts.catch(() => {});
  return scripts;
}

export function createGuestPageService(options: GuestPageServiceOptions): GuestPageService {
  const { images, channels, theme, dialogs } = options;
  const browsers = new GuestBrowsers(options);
  const schemes = new Set<string>();
  const sessions = new Map<string, GuestSession>();
  const hosts = new Map<PageContents, HostState>();

  // Returns the same object for the same partition. This matters because `GuestBrowser` uses the
  // session object itself as a key for its storage and its pages.
  const fromPartition = (partition: string): GuestSession => {
    const session = sessions.get(partition) ?? new GuestSession(partition, schemes);
    sessions.set(partition, session);
    return session;
  };

  const createGuest = (host: PageContents, session: GuestSession, state: HostState) =>
    new ChromiumGuest({
      images,
      channels,
      theme,
      dialogs,
      host,
      session,
      browsers,
      scripts: state.scripts,
      world: state.world,
    });

  /**
   * Handles the stream between a guest element and the main process. The first message selects the content of the
   * element: a new guest page or an overlay view. All later messages are passed on to this content.
   */
  const connectElement = (host: HostPage, state: HostState, stream: PageStream) => {
    // Stays null after a refused attach or an unknown view id, so the element may then send
    // another request.
    let display: GuestDisplay | null = null;
    const sendFrame = (frame: MessageToGuestElement) => stream.send(JSON.stringify(frame));

    const attach = async ({ source, partition, allowsPopups }: WebviewRequest) => {
      if (host.refusesGuest({ source, partition, allowsPopups })) {
        sendFrame({ kind: 'refused' });
        return;
      }
      const guest = createGuest(host.contents, fromPartition(partition), state);
      // Registered before loading starts, so that a stream that closes during the load also closes
      // the guest.
      stream.onClose(() => guest.close());
      // Must be set before the first await. Messages that arrive while the page loads then reach
      // the display instead of being taken for a second attach.
      display = new GuestDisplay(stream, guest);
      await guest.load(source);
      host.announceGuest(guest);
      await display.begin();
    };
    const showView = async (id: number) => {
      const view = state.views.get(id);
      if (!view) return;
      display = new GuestDisplay(stream, view.guest);
      await display.begin();
    };

    const receive = (frame: MessageFromGuestElement): Promise<void> | void => {
      if (display) display.receive(frame);
      else if (frame.kind === 'attach') return attach(frame);
      else if (frame.kind === 'show-view') return showView(frame.view);
    };
    let isOpen = true;
    stream.onClose(() => {
      isOpen = false;
    });
    stream.onMessage(async (data) => {
      try {
        await receive(JSON.parse(String(data)) as MessageFromGuestElement);
      } catch (error) {
        // Work that was still running when the stream closed may fail, and there is no element
        // left to report this for.
        if (!isOpen) return;
        channels.warnOnce(`Stopped showing an embedded web page because of an error: ${error}`);
        stream.close();
      }
    });
  };

  return {
    serve(host, script) {
      const state: HostState = {
        scripts: readScripts(options, script),
        world: script?.world ?? DEFAULT_WORLD,
        views: new Map(),
        viewsStream: null,
      };
      hosts.set(host.contents, state);
      host.serveStream('guest', (stream) => connectElement(host, state, stream));
      host.serveStream('views', (stream) => {
        state.viewsStream = stream;
        stream.onClose(() => {
          // If stream B has already replaced stream A, the late closing of A must not clear B.
          if (state.viewsStream === stream) state.viewsStream = null;
        });
        // Views may have been added before this stream existed, when their frames had nowhere to
        // go.
        for (const view of state.views.values()) view.place();
      });
      host.contents.on('destroyed', () => {
        // Iterates over a copy, because the callback passed in `addView` deletes views from this
        // map.
        for (const view of Array.from(state.views.values())) view.close();
        hosts.delete(host.contents);
      });
    },
    fromPartition,
    erase: (partition) => browsers.erase(fromPartition(partition)),
    declareScheme: (scheme) => void schemes.add(scheme),
    addView(host, session: ShellSession): OverlayView {
      const state = hosts.get(host.contents);
      if (!state || !(session instanceof GuestSession)) {
        throw new Error(
          'addView requires a guest session, and a window that was created with allowsGuests.',
        );
      }
      const scripts = readScripts(options, undefined);
      // Overrides the window's scripts and world, so an overlay view runs without the
      // `GuestScript` that was passed to `serve`.
      const guest = createGuest(host.contents, session, {
        ...state,
        scripts,
        world: DEFAULT_WORLD,
      });
      const view = new ChromiumOverlayView(
        guest,
        (frame) => state.viewsStream?.send(JSON.stringify(frame)),
        () => state.views.delete(view.id),
      );
      state.views.set(view.id, view);
      return view;
    },
    close: () => browsers.close(),
  };
}
