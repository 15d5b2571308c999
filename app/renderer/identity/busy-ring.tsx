import './busy-ring.css';

/** Turns while a chat runs. */
export function BusyRing({ size = 14 }: { size?: number }) {
  return (
    <svg className="busy-ring" width={size} height={size} viewBox="0 0 16 16" aria-hidden="true">
      <circle cx="8" cy="8" r="6" />
      {/* The parts of a drawing take no pictures as their masks. */}
      <foreignObject width="16" height="16">
        <div className="busy-ring__arc" />
      </foreignObject>
    </svg>
  );
}
