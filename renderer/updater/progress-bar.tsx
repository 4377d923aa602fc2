import './progress-bar.css';
import type { CSSProperties } from 'react';

export const clampPercent = (percent = 0) => Math.min(100, Math.max(0, percent));

export const ProgressBar = ({ percent }: { percent: number }) => (
  <div
    className="meter"
    role="progressbar"
    aria-label="下载进度"
    aria-valuenow={Math.round(percent)}
    aria-valuemin={0}
    aria-valuemax={100}
    style={{ '--value': `${percent}%` } as CSSProperties}
  />
);
