import { computed, onMounted, onUnmounted, ref, shallowRef, watch } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import type { PrintJob } from '../stores/print-job'
import type { JobLane } from './job-lanes'
import { useEscape } from './useEscape'

/** Long enough to cross a neighbouring card on the way to the popover. */
const REST = 200
const WIDTH = 340
const MOST_HEIGHT = 550
const GAP = 8

/** Where the popover stands in the window, held by its upper or its lower edge. */
export interface PopoverPosition {
  left: number
  top?: number
  bottom?: number
  maxHeight: number
}

/** Below the card, or above it when there is more room. */
export function placeFor(card: DOMRect, items: number): PopoverPosition {
  const isTooWide = card.left + WIDTH > innerWidth
  const left = Math.max(isTooWide ? innerWidth - WIDTH - 10 : card.left, GAP)
  const expected = Math.min(70 * Math.max(items, 1) + 60, MOST_HEIGHT)
  const below = innerHeight - card.bottom - 2 * GAP
  const above = card.top - 2 * GAP
  return below >= expected || below >= above
    ? { left, top: card.bottom + GAP, maxHeight: Math.min(MOST_HEIGHT, below) }
    : { left, bottom: innerHeight - card.top + GAP, maxHeight: Math.min(MOST_HEIGHT, above) }
}

/** The files of a waiting job, while the pointer or the keyboard's focus is on its card. */
export function useJobPopover(lanes: () => JobLane[]) {
  const hoveredCard = ref<CloudId>()
  const popoverVisible = ref(false)
  /** The popover hangs in it, so being in the popover is being in its card. */
  const popoverCard = shallowRef<HTMLElement>()
  const popoverPos = ref<PopoverPosition>()
  /** the job as the store has it now */
  const popoverJob = computed(() =>
    lanes()
      .flatMap(({ jobs }) => jobs)
      .find(({ id }) => id === hoveredCard.value),
  )

  const hide = () => {
    hoveredCard.value = undefined
    popoverVisible.value = false
  }

  function place() {
    const card = popoverCard.value
    if (!popoverJob.value || !card) return
    if (card.isConnected) {
      popoverPos.value = placeFor(card.getBoundingClientRect(), popoverJob.value.items.length)
    } else hide()
  }

  function show(job: PrintJob, card: HTMLElement) {
    stay()
    hoveredCard.value = job.id
    popoverCard.value = card
    popoverVisible.value = true
    place()
  }

  let timer: number | undefined
  /** where the pointer has gone meanwhile */
  let next = hide
  function stay() {
    clearTimeout(timer)
    timer = undefined
  }
  function leaveFor(act: () => void) {
    next = act
    timer ??= window.setTimeout(() => {
      timer = undefined
      next()
    }, REST)
  }

  const onCardFocus = (job: PrintJob, { currentTarget }: Event) =>
    show(job, currentTarget as HTMLElement)

  /** Not when the pointer enters: cards also slide under a pointer that rests, and that opens nothing. */
  function onCardMouseMove({ currentTarget }: PointerEvent, job: PrintJob) {
    const card = currentTarget as HTMLElement
    if (hoveredCard.value === job.id) stay()
    else if (popoverVisible.value) leaveFor(() => show(job, card))
    else show(job, card)
  }
  const onCardMouseLeave = () => leaveFor(hide)

  // It goes where its card goes, and when the job has left the lanes it does not come back with it.
  watch(popoverJob, (job) => (job ? place() : hide()), { flush: 'post' })
  onMounted(() => addEventListener('scroll', place, { capture: true, passive: true }))
  onUnmounted(() => {
    removeEventListener('scroll', place, { capture: true })
    stay()
  })
  useEscape(() => {
    popoverVisible.value = false
  })

  return {
    popoverVisible,
    popoverJob,
    popoverCard,
    popoverPos,
    onCardFocus,
    onCardMouseMove,
    onCardMouseLeave,
  }
}
