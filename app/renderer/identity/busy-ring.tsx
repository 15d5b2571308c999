import './busy-ring.css';

/** A rotating ring that is shown while a chat is running. */
export function BusyRing({ size = 14 }: { size?: number }) {
  return (
    <svg className="busy-ring" width={size} height={size} viewBox="0 0 16 16" aria-hidden="true">
      <circle cx="8" cy="8" r="6" />
      {/* An HTML element, because SVG shapes don't support images as masks. */}
      <foreignObject width="16" height="16">
        <div className="busy-ring__arc" />
      </foreignObject>
    </svg>
  );
}
