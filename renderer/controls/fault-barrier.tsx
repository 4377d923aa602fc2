import { Component, type ReactNode } from 'react';
import { Warning } from '#icon/Warning';

/** Keeps an error in one part of the window from removing the others, which may hold unsaved text. */
export class FaultBarrier extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <div className="state" role="alert">
        <Warning className="icon" />
        <b>这一部分没能显示出来</b>
        其余部分可以照常使用
        <div>
          <button type="button" className="button" onClick={() => this.setState({ failed: false })}>
            重试
          </button>
        </div>
      </div>
    );
  }
}
