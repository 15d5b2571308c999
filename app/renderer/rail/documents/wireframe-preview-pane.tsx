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
  /** Somebody sees the pane. */
  isShown: boolean;
}

/** What the page opens in front of everything must not lie behind the view. */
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

/** Keeps the view that the main process lays over the page where this element stands. */
function useWireframePlace(previewId: string, isShown: boolean) {
  const platform = usePlatform();
  const area = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = area.current;
    if (!element || !isShown) return;
    let last = '';
    const place = (bounds: WireframePreviewBounds) => {
      const { x, y, width, height, visible } = bounds;
      const signature = [x, y, width, height, visible].join(':');
      if (signature === last) return;
      last = signature;
      void platform.setWireframePreviewBounds(previewId, bounds);
    };
    const measure = (reason: 'layout' | 'resize') => {
      const area = element.getBoundingClientRect();
      place({
        x: Math.round(area.left),
        y: Math.round(area.top),
        width: Math.round(area.width),
        height: Math.round(area.height),
        visible: !isCovered(area),
        reason,
      });
    };
    const resized = () => measure('resize');
    measure('layout');
    const stopObserving = observeSize([element], resized);
    const surfaces = new MutationObserver(resized);
    surfaces.observe(document.body, { childList: true });
    // The panel slides in, and the sidebar moves it.
    const events = ['resize', 'animationend', 'transitionend'] as const;
    for (const name of events) window.addEventListener(name, resized);
    return () => {
      stopObserving();
      surfaces.disconnect();
      for (const name of events) window.removeEventListener(name, resized);
      place(HIDDEN);
    };
  }, [platform, previewId, isShown]);
  return area;
}

/** A wireframe that an agent drew; its page is sealed, and lies over this one. */
export function WireframePreviewPane({ tab, projectPath, isShown }: WireframePreviewPaneProps) {
  const platform = usePlatform();
  const { id: previewId, path, revision, refreshToken } = tab;
  const [isLoaded, setIsLoaded] = useState(false);
  const [isLoading, setIsLoading] = useState(false);
  const [error, setError] = useState<string | null>(null);
  /** The agent may have drawn it anew since the tab was opened. */
  const [shownRevision, setShownRevision] = useState(revision);
  const lastLoad = useRef(0);
  const shownVersion = useRef<number>(null);
  const localPath = projectPath && joinPath(projectPath, path);

  const version = async () => {
    const facts = await platform.statFile(localPath ?? '').catch(() => null);
    return facts?.modifiedAt ?? null;
  };
  async function load(): Promise<void> {
    if (!projectPath) return setError('Wireframe preview requires an active project.');
    const number = ++lastLoad.current;
    setIsLoading(true);
    shownVersion.current = await version();
    const answer = await platform
      .openWireframePreview({ previewId, projectPath, path, expectedRevision: revision })
      .catch((failure: Error) => ({ success: false as const, error: failure.message }));
    if (number !== lastLoad.current) return;
    setIsLoading(false);
    setError(answer.success ? null : answer.error || FAILED);
    if (!answer.success) return;
    setIsLoaded(true);
    setShownRevision(answer.revision ?? revision);
  }
  async function follow(): Promise<void> {
    if ((await version()) !== shownVersion.current) await load();
  }
  const loadNow = useEffectEvent(() => void load());
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever changes it wants a new reading
  useEffect(() => loadNow(), [refreshToken]);
  useEffect(
    () => () => {
      lastLoad.current++;
      void platform.closeWireframePreview(previewId);
    },
    [platform, previewId],
  );
  useFileWatch(localPath, follow);
  const area = useWireframePlace(previewId, isLoaded && isShown);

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
