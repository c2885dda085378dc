import { expect, test } from 'vitest'
import { JOB_STATUS } from './listed-job'
import { Spooling } from './spooling'
import { SubmittedJob } from './submitted-job'

test.each([
  ['through with it, unless', false],
  ['given nothing when', true],
])(
  'the printer of a job that is gone with its last pages is %s the print service has failed',
  (_what, hasFailed) => {
    const spooling = new Spooling(new SubmittedJob([], 'order.pdf'), 4)
    spooling.see([{ Id: 1, Document: 'order.pdf', Status: JOB_STATUS.SPOOLING, TotalPages: 3 }])
    if (hasFailed) spooling.interrupt()
    spooling.see([])
    expect(spooling.isWhole).toBe(!hasFailed)
  },
)
