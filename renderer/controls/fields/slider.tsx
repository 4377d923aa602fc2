import type { CSSProperties } from 'react';

interface SliderProps {
  label: string;
  /** The smallest and the largest value, and the step. */
  range: readonly [number, number, number];
  value: number;
  onChange: (value: number) => void;
}

export const Slider = ({ label, range: [min, max, step], value, onChange }: SliderProps) => (
  <input
    type="range"
    className="slider"
    aria-label={label}
    min={min}
    max={max}
    step={step}
    value={value}
    style={{ '--value': `${((Math.min(max, Math.max(min, value)) - min) / (max - min)) * 100}%` } as CSSProperties}
    onChange={(event) => onChange(event.target.valueAsNumber)}
  />
);
