import './busy-ring.css';

/** Turns while a chat runs. */
export function BusyRing({ size = 14 }: { size?: number }) {
  return (
    <svg className="busy-ring" width={size} height={size} viewBox="0 0 16 16" aria-hidden="true">
      <circle cx="8" cy="8" r="6" />
      <circle className="busy-ring__arc" cx="8" cy="8" r="6" />
    </svg>
  );
}
