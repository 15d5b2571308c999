import { useEffect, useState } from 'react';

/** Whether the application window has the focus; it has until the desktop says otherwise. */
function useWindowActive(onInactive: () => void): boolean {
  const [active, setActive] = useState(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: one subscription for the whole life
  useEffect(() => {
    const controls = window.DesktopBridge?.window;
    if (!controls) return;
    let mounted = true;
    const follow = (focused: boolean) => {
      if (!mounted) return;
      setActive(focused);
      if (!focused) onInactive();
    };
    controls.isFocused().then(follow, () => {});
    const unsubscribe = controls.onFocusChanged(follow);
    return () => {
      mounted = false;
      unsubscribe();
    };
  }, []);

  return active;
}

const run = (action: Promise<unknown> | undefined) => {
  // The window shows the outcome: a refused action leaves it as it is.
  action?.catch(() => {});
};

/** Close, minimize and full screen, drawn where the window has no frame of its own: on macOS. */
export function WindowControls({ disableMaximize = false }: { disableMaximize?: boolean }) {
  if (window.DesktopBridge?.platform !== 'darwin') return null;
  return <Controls disableMaximize={disableMaximize} />;
}

function Controls({ disableMaximize }: { disableMaximize: boolean }) {
  const [hovered, setHovered] = useState(false);
  const active = useWindowActive(() => setHovered(false));

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div
      role="group"
      aria-label="Window controls"
      className="window-controls"
      data-hover={hovered}
      data-window-active={active}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <button
        type="button"
        aria-label="Close"
        className="window-controls__button window-controls__button--close"
        onClick={() => run(window.DesktopBridge?.window?.close())}
      >
        <svg viewBox="0 0 12 12" aria-hidden="true">
          <path d="M3.5 3.5l5 5m0-5l-5 5" />
        </svg>
      </button>
      <button
        type="button"
        aria-label="Minimize"
        className="window-controls__button window-controls__button--minimize"
        onClick={() => run(window.DesktopBridge?.window?.minimize())}
      >
        <svg viewBox="0 0 12 12" aria-hidden="true">
          <path d="M2.75 6h6.5" />
        </svg>
      </button>
      <button
        type="button"
        aria-label="Toggle full screen"
        className="window-controls__button window-controls__button--full-screen"
        disabled={disableMaximize}
        onClick={() => run(window.DesktopBridge?.window?.toggleMaximize())}
      >
        <svg viewBox="0 0 12 12" aria-hidden="true">
          <path className="is-filled" d="M3.25 7.5V3.25H7.5zM8.75 4.5v4.25H4.5z" />
        </svg>
      </button>
    </div>
  );
}
