import { computed, nextTick, onMounted, onUpdated, type Ref, reactive, ref, watch } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import type { PrintJob } from '../stores/print-job'
import type { useScrollBox } from './useScrollBox'
import { windowOf } from './window-of-rows'

/** Of a long list only the rows in view are rendered; one of them can be open. All closed ones are equally high. */
export function useVirtualRows(
  list: Ref<HTMLElement | null>,
  jobs: () => PrintJob[],
  box: ReturnType<typeof useScrollBox>['box'],
) {
  const openId = ref<CloudId>()
  const open = reactive({ index: -1, extra: 0 })
  const pitch = ref(98)
  let closedHeight = 86

  const view = computed(() => windowOf({ count: jobs().length, pitch: pitch.value, ...box, open }))
  const rows = computed(() => jobs().slice(view.value.start, view.value.end))

  function close() {
    openId.value = undefined
    Object.assign(open, { index: -1, extra: 0 })
  }

  async function openRow(id: CloudId) {
    if (openId.value === id) return
    openId.value = id
    Object.assign(open, { index: jobs().findIndex((job) => job.id === id), extra: 0 })
    await nextTick()
    if (openId.value !== id) return
    const row = list.value?.children[open.index - view.value.start]
    open.extra = Math.max(0, (row?.getBoundingClientRect().height ?? 0) - closedHeight)
  }

  watch([jobs, view], () => {
    if (openId.value === undefined) return
    open.index = jobs().findIndex(({ id }) => id === openId.value)
    if (open.index < view.value.start || open.index >= view.value.end) close()
  })

  /** The styles decide how high a row is. */
  function measure() {
    const [first, second] = list.value?.children ?? []
    if (!first || !second || openId.value !== undefined) return
    const { top, height } = first.getBoundingClientRect()
    const measured = second.getBoundingClientRect().top - top
    if (measured <= 20 || Math.abs(measured - pitch.value) <= 2) return
    pitch.value = measured
    closedHeight = height
  }
  onMounted(measure)
  onUpdated(measure)

  return { rows, view, openId, openRow, close }
}
