import { type ReactNode, useEffect, useRef } from 'react';

const STEP_MS = 100;

/**
 * Shows that something goes on beside the writing. A timer moves the endless animation of its style sheet on: by itself
 * that would make the browser draw all the time, and on a slow computer typed letters wait for it.
 */
export function CalmSign({ className, children }: { className: string; children?: ReactNode }) {
  const element = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const timer = setInterval(() => {
      element.current!.style.animationDelay = `${-performance.now()}ms`;
    }, STEP_MS);
    return () => clearInterval(timer);
  }, []);
  return (
    <span ref={element} className={className} style={{ animationPlayState: 'paused' }} aria-hidden="true">
      {children}
    </span>
  );
}
