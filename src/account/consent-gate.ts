import { html, render } from 'lit-html';
import { LAYER, openOverlay } from '../core';
import { KestroAuth } from '../net';

/** Asks for agreement before anything that collects data starts. Can't be dismissed. */
export function showConsentGate(): void {
  const { element, close } = openOverlay({ name: 'consent', layer: LAYER.gate, label: '欢迎使用Halvane', dismissible: false });
  const agree = () => {
    void KestroAuth.grantConsent().catch(() => undefined);
    close();
  };
  render(
    html`<div class="dialog">
      <h2>欢迎使用Halvane</h2>
      <p>
        我们非常重视你的隐私与数据安全。在使用前，请阅读并同意<a href="legal/terms/" target="_blank" rel="noopener">《用户协议》</a>与<a
          href="legal/privacy/" target="_blank" rel="noopener">《隐私政策》</a>：录音、翻译内容仅用于为你提供服务；麦克风、相机等权限将在你首次使用对应功能时单独征求。
      </p>
      <button type="button" class="button primary wide" @click=${agree}>同意并继续</button>
    </div>`,
    element,
  );
}
