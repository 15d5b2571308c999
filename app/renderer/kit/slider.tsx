/*
 * Draws a row of step marks and lays out a native range input with it, which handles the pointer
 * and the keyboard. The caller owns the value: a change is only reported through `onValueChange`,
 * and the marks and `--progress` follow from the next `value`.
 */
import type { CSSProperties, InputHTMLAttributes, Ref } from 'react';
import { classNames } from './class-names';

export type SliderProps = Omit<InputHTMLAttributes<HTMLInputElement>, 'type' | 'value'> & {
  value: number;
  /** The number of the highest step of the slider. The lowest step is 0. */
  max: number;
  onValueChange: (value: number) => void;
  ref?: Ref<HTMLInputElement>;
};

/** A slider with a few steps, each of which has a mark. */
export function Slider({ value, max, onValueChange, className, ...attributes }: SliderProps) {
  const steps = Array.from({ length: max + 1 }, (_, step) => step);
  // With a `max` of 4, step 1 is at 0.25, so its mark is at 25%. With a `max` of 0, dividing would
  // give NaN. The default then shows full progress and centers the only mark.
  const getPosition = (step: number, defaultPosition: number) =>
    max > 0 ? step / max : defaultPosition;
  return (
    <span
      className={classNames('slider', className)}
      style={{ '--progress': getPosition(value, 1) } as CSSProperties}
    >
      <span className="slider__track" aria-hidden="true">
        {steps.map((step) => (
          <span
            key={step}
            className="slider__step"
            data-reached={step <= value || undefined}
            style={{ left: `${getPosition(step, 0.5) * 100}%` }}
          />
        ))}
      </span>
      <input
        data-slot="slider"
        min={0}
        step={1}
        {...attributes}
        type="range"
        max={max}
        value={value}
        onChange={(event) => onValueChange(event.target.valueAsNumber)}
      />
    </span>
  );
}
