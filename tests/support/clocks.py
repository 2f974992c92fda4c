"""The application that makes the calls of the time services (apps/clocks.cpp)."""
from courier import Dialogue


class Clocks(Dialogue):
    def __init__(self, *before):
        """before: words that bring it into another node."""
        super().__init__(*before, "clocks")

    def __call__(self, *order):
        """The words of its answer, numbers as numbers; one alone without a list."""
        answer = [int(word) if word.lstrip("-").isdigit() else word for word in self.order(*order).split()]
        return answer[0] if len(answer) == 1 else answer
