import { useEffect, useState } from 'react';

/** The window that the buttons act on. */
export interface ControlledWindow {
  close(): Promise<unknown>;
  minimize(): Promise<unknown>;
  toggleMaximize(): Promise<unknown>;
  isFocused(): Promise<boolean>;
  onFocusChanged(listener: (focused: boolean) => void): () => void;
}

interface WindowControlsProps {
  /** Undefined where the system draws the buttons. */
  controlled: ControlledWindow | undefined;
  disableMaximize?: boolean;
}

/** Whether the application window has the focus; it has until the desktop says otherwise. */
function useWindowActive(controlled: ControlledWindow, onInactive: () => void): boolean {
  const [active, setActive] = useState(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: one subscription for the whole life
  useEffect(() => {
    let mounted = true;
    const follow = (focused: boolean) => {
      if (!mounted) return;
      setActive(focused);
      if (!focused) onInactive();
    };
    controlled.isFocused().then(follow, () => {});
    const unsubscribe = controlled.onFocusChanged(follow);
    return () => {
      mounted = false;
      unsubscribe();
    };
  }, []);

  return active;
}

const run = (action: Promise<unknown>) => {
  // The window shows the outcome: a refused action leaves it as it is.
  action.catch(() => {});
};

/** Close, minimize and full screen, drawn where the window has no frame of its own. */
export function WindowControls({ controlled, disableMaximize = false }: WindowControlsProps) {
  return controlled && <Controls controlled={controlled} disableMaximize={disableMaximize} />;
}

function Controls({
  controlled,
  disableMaximize,
}: {
  controlled: ControlledWindow;
  disableMaximize: boolean;
}) {
  const [hovered, setHovered] = useState(false);
  const active = useWindowActive(controlled, () => setHovered(false));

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
        onClick={() => run(controlled.close())}
      >
        <svg viewBox="0 0 12 12" aria-hidden="true">
          <path d="M3.5 3.5l5 5m0-5l-5 5" />
        </svg>
      </button>
      <button
        type="button"
        aria-label="Minimize"
        className="window-controls__button window-controls__button--minimize"
        onClick={() => run(controlled.minimize())}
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
        onClick={() => run(controlled.toggleMaximize())}
      >
        <svg viewBox="0 0 12 12" aria-hidden="true">
          <path className="is-filled" d="M3.25 7.5V3.25H7.5zM8.75 4.5v4.25H4.5z" />
        </svg>
      </button>
    </div>
  );
}
