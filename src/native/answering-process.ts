import { answerQuestions } from './answers'
import * as printService from './print-service'

answerQuestions(printService)
