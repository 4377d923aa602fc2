import './progress-bar.css';
import type { CSSProperties } from 'react';

export const ProgressBar = ({ label, percent }: { label: string; percent: number }) => (
  <div
    className="meter"
    role="progressbar"
    aria-label={label}
    aria-valuenow={Math.round(percent)}
    aria-valuemin={0}
    aria-valuemax={100}
    style={{ '--value': `${percent}%` } as CSSProperties}
  />
);
