/**
 * Draws the picture at the top of the setup modal: a refused folder if Git is missing, otherwise a
 * folder joined by a thread to two windows. Colours and strokes are left to the CSS classes.
 */
const FOLDER = 'M0 14a6 6 0 0 1 6-6h22l8 8h46a6 6 0 0 1 6 6v42a6 6 0 0 1-6 6H6a6 6 0 0 1-6-6z';

/**
 * The outline is 88 units wide, so its centre lies at `x + 44`. With `x` 236 that is 280, the
 * middle of the 560-unit picture; with 78 it is 122, where the thread starts.
 */
function FolderSheet({ x }: { x: number }) {
  return (
    <g transform={`translate(${x} 48)`}>
      <path d={FOLDER} />
      <path className="setup-artwork__line" d="M12 34h40M12 46h56M12 58h30" />
    </g>
  );
}

/**
 * The thread comes first in its group because SVG paints in document order, which puts the folder
 * and windows on top of it.
 */
export function SetupEnvironmentArtwork({ kind }: { kind: 'setup' | 'missing-git' }) {
  return (
    <svg viewBox="0 0 560 168" width="560" height="168" role="presentation">
      {kind === 'missing-git' ? (
        <>
          <FolderSheet x={236} />
          <g className="setup-artwork__refused">
            <circle cx="324" cy="112" r="13" />
            <path d="m319 107 10 10m0-10-10 10" />
          </g>
        </>
      ) : (
        <>
          <path className="setup-artwork__thread" d="M122 84h304" />
          <FolderSheet x={78} />
          <g transform="translate(216 42)">
            <rect width="108" height="84" rx="6" />
            <circle className="setup-artwork__knot" cx="0" cy="42" r="5" />
            <path className="setup-artwork__line" d="M0 18h108M26 47h34M12 60h62M12 70h44" />
            <path className="setup-artwork__prompt" d="m12 34 6 6-6 6" />
          </g>
          <g transform="translate(374 42)">
            <rect width="108" height="84" rx="6" />
            <path className="setup-artwork__line" d="M0 18h108M56 36h40M56 48h30M56 60h36" />
            <circle className="setup-artwork__preview" cx="0" cy="42" r="6" />
            <rect
              className="setup-artwork__preview setup-artwork__picture"
              x="12"
              y="30"
              width="34"
              height="42"
              rx="3"
            />
          </g>
        </>
      )}
    </svg>
  );
}
