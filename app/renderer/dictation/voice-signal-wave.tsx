/*
 * Draws the recent volume of the microphone as a row of vertical lines. React creates the lines,
 * and an animation loop then extends the volume history and writes the new heights into the SVG. A
 * new `analyser` starts the loop again with a silent history.
 */
import { useEffect, useRef } from 'react';
import { prefersReducedMotion } from '../kit';
import {
  BAR_COUNT,
  createSilentVolumeLevels,
  extendVolumeHistory,
  getVolumeBarHalfHeight,
  measureVolume,
} from './voice-levels';

const WIDTH = 100;
const HEIGHT = 24;
const MIDDLE = HEIGHT / 2;
/**
 * The x position of each bar. With 80 bars on a width of 100, they stand 1.25 apart, from 0.625 to
 * 99.375.
 */
const BARS = Array.from({ length: BAR_COUNT }, (_, index) => ((index + 0.5) / BAR_COUNT) * WIDTH);

/** Shows the volume of the microphone. Each frame changes the SVG directly, without rendering the component. */
export function VoiceSignalWave({ analyser }: { analyser: AnalyserNode | null }) {
  const drawing = useRef<SVGSVGElement>(null);
  useEffect(() => {
    const frequencies = analyser && new Uint8Array(analyser.frequencyBinCount);
    const sample = () => {
      if (frequencies) analyser?.getByteFrequencyData(frequencies);
      return measureVolume(frequencies);
    };
    let wave = createSilentVolumeLevels();
    let frame = 0;
    const draw = (now: number) => {
      const next = extendVolumeHistory(wave, now, sample);
      // The same array comes back until 60 ms have passed, and such frames leave the SVG as it is.
      if (next.levels !== wave.levels) {
        for (const [index, level] of next.levels.entries()) {
          const bar = drawing.current?.children[index];
          bar?.setAttribute('y1', String(MIDDLE - getVolumeBarHalfHeight(level)));
          bar?.setAttribute('y2', String(MIDDLE + getVolumeBarHalfHeight(level)));
        }
      }
      wave = next;
      // With reduced motion, the loop ends after its first frame, and the bars stand still.
      if (!prefersReducedMotion()) frame = requestAnimationFrame(draw);
    };
    frame = requestAnimationFrame(draw);
    return () => cancelAnimationFrame(frame);
  }, [analyser]);

  return (
    <svg
      ref={drawing}
      className="voice-signal-wave"
      data-testid="voice-signal-wave"
      viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
      preserveAspectRatio="none"
      aria-hidden
    >
      {BARS.map((x) => (
        <line key={x} x1={x} x2={x} y1={MIDDLE - 0.5} y2={MIDDLE + 0.5} />
      ))}
    </svg>
  );
}
