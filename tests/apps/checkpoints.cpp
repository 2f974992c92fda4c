// checkpoints FIRST-ID COUNT ATTRIBUTES: reports boot checkpoints, and prints the result of the last one.
#include "AaStartupTime.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstdlib>

int main(int, char** argv)
{
    qoxApplicationStart();
    const u32 attributes[] = {1, 5, 2, 3, 4, 6, 7, 8, 9, 10, 11};
    u32 result = 0;
    for (int i = 0; i < atoi(argv[2]); ++i)
        result = AaStartupTimeReportCheckpoint(u32(atoi(argv[1]) + i), u16(atoi(argv[3])), attributes);
    printf("%u\n", result);
    qoxApplicationStop();
}
