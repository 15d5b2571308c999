/*
 * Loads a wireframe into a separate platform view and keeps that view aligned with a placeholder
 * element in the page. A load records the file's modification time, opens the view, and on success
 * lets the positioning hook send its bounds. A file change triggers another load only if the
 * modification time differs, whereas the reload button and a new `refreshToken` load regardless.
 * Unmounting closes the view.
 */
import { RotateCw } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { WireframePreviewBounds } from '../../../shared/channels/wireframe-preview';
import { IconButton, observeSize } from '../../kit';
import { joinPath } from '../../services/links/project-path';
import { usePlatform } from '../../services/platform/platform-provider';
import { useFileWatch } from '../../transcript/files/use-file-watch';
import { fileTabLabel, type WireframeTab } from '../files/file-tab';

const FAILED = 'Failed to load wireframe preview.';
const HIDDEN: WireframePreviewBounds = {
  x: 0,
  y: 0,
  width: 0,
  height: 0,
  visible: false,
  reason: 'hide',
};

interface WireframePreviewPaneProps {
  tab: WireframeTab;
  projectPath: string | null;
  isShown: boolean;
}

/**
 * The view lies above the page, so it would hide an open dialog, menu or list. Surfaces without
 * width are ignored, and touching edges don't count: a menu that ends at x = 300 doesn't cover an
 * area that starts at 300.
 */
const isCovered = (area: DOMRect) =>
  [...document.querySelectorAll('[role="dialog"], [role="menu"], [role="listbox"]')].some(
    (surface) => {
      const { left, right, top, bottom, width } = surface.getBoundingClientRect();
      return (
        width > 0 &&
        left < area.right &&
        right > area.left &&
        top < area.bottom &&
        bottom > area.top
      );
    },
  );

/**
 * Returns a ref for the element that the wireframe should cover. The wireframe is a separate view on top of the page,
 * so it must be moved whenever this element moves.
 */
function useWireframePosition(previewId: string, isShown: boolean) {
  const platform = usePlatform();
  const area = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = area.current;
    if (!element || !isShown) return;
    let lastBounds = '';
    const setBounds = (bounds: WireframePreviewBounds) => {
      const { x, y, width, height, visible } = bounds;
      // Leaves out `reason`, so a resize event that changes neither the geometry nor the
      // visibility sends nothing to the platform.
      const signature = [x, y, width, height, visible].join(':');
      if (signature === lastBounds) return;
      lastBounds = signature;
      void platform.setWireframePreviewBounds(previewId, bounds);
    };
    const measure = (reason: 'layout' | 'resize') => {
      const area = element.getBoundingClientRect();
      setBounds({
        x: Math.round(area.left),
        y: Math.round(area.top),
        width: Math.round(area.width),
        height: Math.round(area.height),
        visible: !isCovered(area),
        reason,
      });
    };
    const onResize = () => measure('resize');
    measure('layout');
    const stopObserving = observeSize([element], onResize);
    const surfaceObserver = new MutationObserver(onResize);
    // Dialogs and menus that are added directly to the body cause a new measurement, which hides
    // the view or shows it again.
    surfaceObserver.observe(document.body, { childList: true });
    // The animation of a sidebar can move the preview without resizing it, which `observeSize` doesn't report.
    const events = ['resize', 'animationend', 'transitionend'] as const;
    for (const name of events) window.addEventListener(name, onResize);
    return () => {
      stopObserving();
      surfaceObserver.disconnect();
      for (const name of events) window.removeEventListener(name, onResize);
      // Also runs when the tab is merely no longer shown. The view is then hidden but stays open,
      // so that it can return without another load.
      setBounds(HIDDEN);
    };
  }, [platform, previewId, isShown]);
  return area;
}

/**
 * A wireframe that an agent has drawn. Its page is isolated from the window: it runs in a separate view, which covers
 * this component.
 */
export function WireframePreviewPane({ tab, projectPath, isShown }: WireframePreviewPaneProps) {
  const platform = usePlatform();
  const { id: previewId, path, revision, refreshToken } = tab;
  const [isLoaded, setIsLoaded] = useState(false);
  const [isLoading, setIsLoading] = useState(false);
  const [error, setError] = useState<string | null>(null);
  /**
   * The revision on screen. It is newer than the tab's revision if the agent has changed the wireframe since the tab
   * was opened.
   */
  const [shownRevision, setShownRevision] = useState(revision);
  // Number of the latest load. If load 2 starts while load 1 is waiting, the answer of load 1
  // finds 1 ≠ 2 and is dropped.
  const lastLoad = useRef(0);
  const shownVersion = useRef<number>(null);
  const localPath = projectPath && joinPath(projectPath, path);

  const readVersion = async () => {
    // A file that can't be examined has the version null. If it disappears after a load, null
    // differs from the recorded time and the wireframe is loaded again.
    const facts = await platform.statFile(localPath ?? '').catch(() => null);
    return facts?.modifiedAt ?? null;
  };
  async function load(): Promise<void> {
    if (!projectPath) return setError('Wireframe preview requires an active project.');
    const loadId = ++lastLoad.current;
    setIsLoading(true);
    // Must be read before opening. If the file changes while the view opens, the recorded time is
    // the older one, so the next check notices the difference.
    shownVersion.current = await readVersion();
    const answer = await platform
      .openWireframePreview({ previewId, projectPath, path, expectedRevision: revision })
      .catch((failure: Error) => ({ success: false as const, error: failure.message }));
    if (loadId !== lastLoad.current) return;
    setIsLoading(false);
    setError(answer.success ? null : answer.error || FAILED);
    // After a failed reload, `isLoaded` and the shown revision keep their values: the view remains
    // and the error appears in the header. Before the first success, the error takes the place of
    // the loading text.
    if (!answer.success) return;
    setIsLoaded(true);
    setShownRevision(answer.revision ?? revision);
  }
  async function reloadIfChanged(): Promise<void> {
    const version = await readVersion();
    if (version !== shownVersion.current) await load();
  }
  const loadNow = useEffectEvent(() => void load());
  // biome-ignore lint/correctness/useExhaustiveDependencies: must load again whenever `refreshToken` changes
  useEffect(() => loadNow(), [refreshToken]);
  useEffect(
    () => () => {
      // Makes the answer of a pending load outdated, so it can't change the state after the view
      // has been closed.
      lastLoad.current++;
      void platform.closeWireframePreview(previewId);
    },
    [platform, previewId],
  );
  useFileWatch(localPath, reloadIfChanged);
  // The view gets no bounds until the first load has succeeded, so loading and error texts in the
  // area stay visible.
  const area = useWireframePosition(previewId, isLoaded && isShown);

  return (
    <div className="wireframe-preview">
      <header className="wireframe-preview__header">
        <div>
          <h3>{fileTabLabel(tab)}</h3>
          <p>{shownRevision === undefined ? path : `${path} · revision ${shownRevision}`}</p>
          {isLoaded && error && <p role="alert">{error}</p>}
        </div>
        <IconButton
          icon={RotateCw}
          title="Reload"
          className={isLoading ? 'is-spinning' : undefined}
          onClick={() => void load()}
        />
      </header>
      <div ref={area} className="wireframe-preview__area">
        {!isLoaded && (
          <p role={error ? 'alert' : 'status'}>{error ?? 'Loading wireframe preview...'}</p>
        )}
      </div>
    </div>
  );
}
