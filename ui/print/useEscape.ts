import { onMounted, onUnmounted } from 'vue'

/** What hovering or focus has opened closes without moving either. */
export function useEscape(close: () => void) {
  const onKey = ({ key }: KeyboardEvent) => {
    if (key === 'Escape') close()
  }
  onMounted(() => document.addEventListener('keydown', onKey))
  onUnmounted(() => document.removeEventListener('keydown', onKey))
}
